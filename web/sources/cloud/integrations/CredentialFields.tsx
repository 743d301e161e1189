import { type HTMLInputTypeAttribute, useId } from "react";
import { Input } from "../../../ui/Input";
import { Label } from "../../../ui/Label";
import type { CredentialForm } from "../connection/useDamCredentialForm";
import type { CredentialFieldTexts } from "./credentialTexts";

interface CredentialFieldProps {
  label: string;
  type?: HTMLInputTypeAttribute;
  placeholder?: string;
  value: string;
  onChange: (text: string) => void;
  disabled?: boolean;
  autoComplete?: string;
  labelClassName?: string;
}

function CredentialField({ label, type = "text", labelClassName, onChange, ...input }: CredentialFieldProps) {
  const id = useId();
  return (
    <div className="flex flex-col gap-1.5">
      <Label htmlFor={id} className={labelClassName}>
        {label}
      </Label>
      <Input id={id} type={type} onChange={(event) => onChange(event.target.value)} {...input} />
    </div>
  );
}

interface CredentialFieldsProps {
  form: CredentialForm;
  fields: Record<string, CredentialFieldTexts>;
  labelClassName?: string;
}

export function CredentialFields({ form, fields, labelClassName }: CredentialFieldsProps) {
  return Object.entries(fields).map(([name, texts]) => (
    <CredentialField
      key={name}
      {...texts}
      labelClassName={labelClassName}
      autoComplete={texts.type === "url" ? undefined : "off"}
      value={form.values[name] ?? ""}
      disabled={form.isConnecting}
      onChange={(text) => form.setField(name, text)}
    />
  ));
}
