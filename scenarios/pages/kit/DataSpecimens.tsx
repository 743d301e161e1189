import { useState } from "react";
import {
  Accordion,
  AccordionContent,
  AccordionItem,
  AccordionTrigger,
  CopyIcon,
} from "../../../web/ui/Accordion";
import { Button } from "../../../web/ui/Button";
import { Card, CardAction, CardContent, CardDescription, CardHeader, CardTitle } from "../../../web/ui/Card";
import { Checkbox } from "../../../web/ui/Checkbox";
import { LoadingView } from "../../../web/ui/LoadingView";
import { Separator } from "../../../web/ui/Separator";
import {
  Table,
  TableBody,
  TableCaption,
  TableCell,
  TableHead,
  TableHeader,
  TableRow,
} from "../../../web/ui/Table";
import { Specimen } from "./Specimen";

const MEMBERS = [
  { name: "Mara Lindqvist", hours: "12.5" },
  { name: "Jonas Okafor", hours: "3.0" },
];

export function DataSpecimens() {
  const [chosen, setChosen] = useState<string[]>([]);
  return (
    <>
      <Specimen title="Table">
        <Table>
          <TableCaption>Hours presented this month</TableCaption>
          <TableHeader>
            <TableRow>
              <TableHead>
                <span className="sr-only">Chosen</span>
              </TableHead>
              <TableHead>Member</TableHead>
              <TableHead>Hours</TableHead>
            </TableRow>
          </TableHeader>
          <TableBody>
            {MEMBERS.map(({ name, hours }) => (
              <TableRow key={name} data-state={chosen.includes(name) ? "selected" : undefined}>
                <TableCell>
                  <Checkbox
                    aria-label={name}
                    checked={chosen.includes(name)}
                    onChange={(on) =>
                      setChosen(on ? [...chosen, name] : chosen.filter((other) => other !== name))
                    }
                  />
                </TableCell>
                <TableCell>{name}</TableCell>
                <TableCell>{hours}</TableCell>
              </TableRow>
            ))}
          </TableBody>
        </Table>
      </Specimen>
      <Specimen title="Card and accordion">
        <Card>
          <CardHeader>
            <CardTitle>Your plan</CardTitle>
            <CardDescription>Renews on 1 March</CardDescription>
            <CardAction>
              <Button size="sm" variant="outline">
                <CopyIcon /> Copy
              </Button>
            </CardAction>
          </CardHeader>
          <Separator />
          <CardContent>
            <Accordion type="single" collapsible>
              <AccordionItem value="one">
                <AccordionTrigger>What is buffered?</AccordionTrigger>
                <AccordionContent>Files and screens that viewers load ahead.</AccordionContent>
              </AccordionItem>
            </Accordion>
          </CardContent>
        </Card>
      </Specimen>
      <Specimen title="Loading">
        <div className="h-56">
          <LoadingView />
        </div>
      </Specimen>
    </>
  );
}
