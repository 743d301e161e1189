import { Moon, Settings } from "lucide-react";
import { useState } from "react";
import { Button } from "../../../web/ui/Button";
import { copyText } from "../../../web/ui/clipboard";
import {
  Dialog,
  DialogContent,
  DialogDescription,
  DialogFooter,
  DialogHeader,
  DialogTitle,
  DialogTrigger,
} from "../../../web/ui/Dialog";
import {
  DropdownMenu,
  DropdownMenuCheckboxItem,
  DropdownMenuContent,
  DropdownMenuItem,
  DropdownMenuLabel,
  DropdownMenuRadioGroup,
  DropdownMenuRadioItem,
  DropdownMenuSeparator,
  DropdownMenuSub,
  DropdownMenuSubContent,
  DropdownMenuSubTrigger,
  DropdownMenuTrigger,
} from "../../../web/ui/DropdownMenu";
import { DialogKind, useDialogs } from "../../../web/ui/dialogs";
import { Input } from "../../../web/ui/Input";
import { Popover, PopoverContent, PopoverTrigger } from "../../../web/ui/Popover";
import {
  Tooltip,
  TooltipContent,
  TooltipDescription,
  TooltipTitle,
  TooltipTrigger,
} from "../../../web/ui/Tooltip";
import { Line, Specimen } from "./Specimen";

export function OverlaySpecimens({ report }: { report: (text: string) => void }) {
  const dialogs = useDialogs();
  return (
    <Specimen title="Menus, popovers and dialogs">
      <Line>
        <Menu report={report} />
        <Popover>
          <PopoverTrigger asChild>
            <Button variant="outline">Open popover</Button>
          </PopoverTrigger>
          <PopoverContent side="bottom">
            <p className="mb-2 text-body-sm">Room name</p>
            <Input aria-label="Room name" defaultValue="Northlight" />
          </PopoverContent>
        </Popover>
        <Tooltip>
          <TooltipTrigger asChild>
            <Button variant="ghost">Hover me</Button>
          </TooltipTrigger>
          <TooltipContent>
            <TooltipTitle>Colour</TooltipTitle>
            <TooltipDescription>This file carries no colour description.</TooltipDescription>
          </TooltipContent>
        </Tooltip>
      </Line>
      <Line>
        <Dialog>
          <DialogTrigger asChild>
            <Button variant="outline">Open dialog</Button>
          </DialogTrigger>
          <DialogContent>
            <DialogHeader>
              <DialogTitle>Turn on DRM?</DialogTitle>
              <DialogDescription>
                DRM protection requires secure buffered streaming, so buffered streaming will be turned on.
                Forensic watermarking will be turned off.
              </DialogDescription>
            </DialogHeader>
            <DialogFooter>
              <Button variant="ghost" onClick={async () => report(`copied: ${await copyText("review-7")}`)}>
                Copy code
              </Button>
              <Button variant="outline">Cancel</Button>
              <Button>Turn on</Button>
            </DialogFooter>
          </DialogContent>
        </Dialog>
        <Button
          variant="outline"
          onClick={() =>
            dialogs.open(DialogKind.Confirm, {
              title: "Stop presenting?",
              body: "Everyone who watches sees the end of the presentation.",
              confirmLabel: "Stop",
              variant: "destructive",
              onConfirm: () => report("confirmed"),
              onCancel: () => report("cancelled"),
            })
          }
        >
          Ask first
        </Button>
        <Button
          variant="outline"
          onClick={() =>
            dialogs.open(DialogKind.AppNotFound, { reason: "id_not_in_list", state: { isMinimized: true } })
          }
        >
          Missing window
        </Button>
        <Button variant="outline" onClick={() => dialogs.open(DialogKind.ScreenPermission, true)}>
          Missing permission
        </Button>
      </Line>
    </Specimen>
  );
}

function Menu({ report }: { report: (text: string) => void }) {
  const [smooth, setSmooth] = useState(true);
  const [theme, setTheme] = useState("dark");
  return (
    <DropdownMenu>
      <DropdownMenuTrigger asChild>
        <Button variant="outline">Open menu</Button>
      </DropdownMenuTrigger>
      <DropdownMenuContent align="start">
        <DropdownMenuLabel inset>Playback</DropdownMenuLabel>
        <DropdownMenuCheckboxItem checked={smooth} onCheckedChange={setSmooth}>
          Smooth
        </DropdownMenuCheckboxItem>
        <DropdownMenuSeparator />
        <DropdownMenuRadioGroup value={theme} onValueChange={setTheme}>
          <DropdownMenuRadioItem value="dark">Dark</DropdownMenuRadioItem>
          <DropdownMenuRadioItem value="light">Light</DropdownMenuRadioItem>
        </DropdownMenuRadioGroup>
        <DropdownMenuSeparator />
        <DropdownMenuSub>
          <DropdownMenuSubTrigger inset>More</DropdownMenuSubTrigger>
          <DropdownMenuSubContent>
            <DropdownMenuItem onSelect={() => report("menu settings")}>
              <Settings size={16} /> Settings
            </DropdownMenuItem>
            <DropdownMenuItem disabled>
              <Moon size={16} /> Night mode
            </DropdownMenuItem>
          </DropdownMenuSubContent>
        </DropdownMenuSub>
        <DropdownMenuItem inset onSelect={() => report("menu sign out")}>
          Sign out
        </DropdownMenuItem>
      </DropdownMenuContent>
    </DropdownMenu>
  );
}
