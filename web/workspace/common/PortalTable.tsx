import { Ellipsis } from "lucide-react";
import { type ComponentProps, createContext, type ReactNode, useContext } from "react";
import {
  DropdownMenu,
  DropdownMenuContent,
  DropdownMenuItem,
  DropdownMenuTrigger,
} from "../../ui/DropdownMenu";
import { IconButton } from "../../ui/IconButton";
import { mergeClassNames } from "../../ui/mergeClassNames";
import { StatusDot } from "../../ui/StatusDot";
import { Table, TableBody, TableCell, TableHead, TableHeader, TableRow } from "../../ui/Table";

export interface Column {
  label: string;
  /** Width and alignment of the header and its cells. */
  className?: string;
  /** The last column: it holds an `ActionsMenu`. */
  isActions?: boolean;
  isLabelHidden?: boolean;
}

const Columns = createContext<readonly Column[]>([]);
const FLUSH = "first:pl-0 last:pr-0";

/** On a phone each row becomes a block: the first cell on top, the others below it with their labels. */
export function PortalTable({ columns, children }: { columns: readonly Column[]; children: ReactNode }) {
  return (
    <Columns value={columns}>
      <Table className="max-md:block md:table-fixed">
        <TableHeader className="max-md:hidden">
          <TableRow>
            {columns.map(({ label, className, isLabelHidden }) => (
              <TableHead key={label} scope="col" className={mergeClassNames(FLUSH, className)}>
                <span className={isLabelHidden ? "sr-only" : undefined}>{label}</span>
              </TableHead>
            ))}
          </TableRow>
        </TableHeader>
        <TableBody className="max-md:block">{children}</TableBody>
      </Table>
    </Columns>
  );
}

/** One child for each of the table's columns, in their order. */
export function PortalRow({ children: cells }: { children: readonly ReactNode[] }) {
  return (
    <TableRow className="relative flex-wrap justify-between gap-x-3 gap-y-3 hover:bg-transparent max-md:flex max-md:py-4">
      {useContext(Columns).map(({ label, className, isActions }, index) => (
        <TableCell
          key={label}
          className={mergeClassNames(
            FLUSH,
            "py-3 max-md:p-0",
            index === 0 && "max-md:w-full max-md:pr-10",
            isActions && "top-4 right-1 text-right max-md:absolute md:last:pr-1",
            className,
          )}
        >
          {index > 0 && !isActions && (
            <div className="mb-1 text-body-xs text-ink-muted md:hidden">{label}</div>
          )}
          {cells[index]}
        </TableCell>
      ))}
    </TableRow>
  );
}

/** A row across the table: the heading of a group of rows, or the reason why there are none. */
export function SpanningRow({ kind, children }: { kind: "heading" | "empty"; children: ReactNode }) {
  return (
    <TableRow className="hover:bg-transparent max-md:block">
      <TableCell
        colSpan={useContext(Columns).length}
        className={mergeClassNames(
          "px-0 text-ink-muted max-md:block",
          kind === "heading" ? "pt-8 pb-3 text-body-xs font-medium" : "py-10 text-center",
        )}
      >
        {children}
      </TableCell>
    </TableRow>
  );
}

export function Status({ tone, children }: ComponentProps<typeof StatusDot> & { children: string }) {
  return (
    <span className="flex items-center gap-2">
      <StatusDot tone={tone} />
      {children}
    </span>
  );
}

interface ActionsMenuProps {
  /** Whom or what the row is about. */
  subject: string;
  actions: readonly { label: string; run(): unknown }[];
}

export function ActionsMenu({ subject, actions }: ActionsMenuProps) {
  return (
    <DropdownMenu modal={false}>
      <DropdownMenuTrigger asChild>
        <IconButton label={`Actions for ${subject}`} className="align-middle">
          <Ellipsis size={16} />
        </IconButton>
      </DropdownMenuTrigger>
      <DropdownMenuContent align="end">
        {actions.map(({ label, run }) => (
          <DropdownMenuItem key={label} onSelect={run}>
            {label}
          </DropdownMenuItem>
        ))}
      </DropdownMenuContent>
    </DropdownMenu>
  );
}
