import { Mail } from "lucide-react";
import { useState } from "react";
import { Input } from "../../../web/ui/Input";
import { InputGroup, InputGroupAddon, InputGroupInput } from "../../../web/ui/InputGroup";
import { Label } from "../../../web/ui/Label";
import { SearchInput } from "../../../web/ui/SearchInput";
import { Specimen } from "./Specimen";

export function FieldSpecimens({ report }: { report: (text: string) => void }) {
  const [query, setQuery] = useState("long shore");
  return (
    <Specimen title="Fields">
      <div className="flex flex-col gap-2">
        <Label htmlFor="name">Name</Label>
        <Input id="name" placeholder="Enter your name" />
        <Input
          aria-label="Refused address"
          aria-invalid
          defaultValue="mara@northlight"
          aria-describedby="reason"
        />
        <p id="reason" className="text-body-xs text-danger">
          Please enter a valid email
        </p>
        <Input aria-label="Locked address" disabled defaultValue="mara@northlight.example" />
        <SearchInput
          placeholder="Search files"
          value={query}
          onChange={(event) => {
            setQuery(event.target.value);
            report(`query "${event.target.value}"`);
          }}
        />
        <InputGroup>
          <InputGroupAddon data-testid="mail-addon">
            <Mail size={16} aria-hidden />
          </InputGroupAddon>
          <InputGroupInput aria-label="Email address" placeholder="Email address" />
        </InputGroup>
      </div>
    </Specimen>
  );
}
