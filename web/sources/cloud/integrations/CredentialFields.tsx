import { useId } from "react";
import { Input } from "../../../ui/Input";
import { Label } from "../../../ui/Label";
import type { CredentialForm } from "../connection/useDamCredentialForm";
import type { CredentialField } from "./credentialTexts";

interface CredentialFieldsProps {
  form: CredentialForm;
  fields: Record<string, CredentialField>;
  labelClassName?: string;
}

export function CredentialFields({ form, fields, labelClassName }: CredentialFieldsProps) {
  const id = useId();
  return Object.entries(fields).map(([name, { label, type = "text", placeholder }]) => (
    <div key={name} className="flex flex-col gap-1.5">
      <Label htmlFor={`${id}-${name}`} className={labelClassName}>
        {label}
      </Label>
      <Input
        id={`${id}-${name}`}
        type={type}
        placeholder={placeholder}
        autoComplete={type === "url" ? undefined : "off"}
        value={form.values[name] ?? ""}
        disabled={form.isConnecting}
        onChange={(event) => form.setField(name, event.target.value)}
      />
    </div>
  ));
}
