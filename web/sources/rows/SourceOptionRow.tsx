import type { MouseEvent, ReactNode } from "react";
import { disabledReasonOf, type OptionState } from "../../policy/deliveryOptions";
import { NOT_AVAILABLE_TEXT } from "../../policy/securityTexts";
import { DrmBadge } from "../../ui/DrmBadge";
import { ListRow, ListTile } from "../../ui/ListRow";
import { StatusDot } from "../../ui/StatusDot";
import { Tooltip, TooltipContent, TooltipDescription, TooltipTitle, TooltipTrigger } from "../../ui/Tooltip";
import { toast } from "../../ui/toast";
import { SourceLimitRow } from "./SourceLimitRow";

interface SourceOptionRowProps {
  state: OptionState;
  icon: ReactNode;
  title: string;
  subtitle: string;
  isCurrent?: boolean;
  /** Viewers see what was added here. */
  live?: { isDrm: boolean };
  /** Every channel is taken: nothing more can be added. */
  atLimit?: boolean;
  /** It is being carried out. A click does nothing, and the row keeps the focus for when its dialog closes. */
  busy?: boolean;
  /** How what is added here reaches the viewers. */
  source?: "webrtc" | "buffered";
  titleClass?: string;
  subtitleClass?: string;
  /** A click only shows this; the row keeps its look. */
  refusal?: string;
  onClick: (event: MouseEvent) => void;
}

/** A way to add something to present, or why it is not open now. */
export function SourceOptionRow({
  state,
  icon,
  title,
  subtitle,
  isCurrent = false,
  live,
  atLimit = false,
  busy = false,
  source,
  titleClass,
  subtitleClass = "",
  refusal,
  onClick,
}: SourceOptionRowProps) {
  if (state.status === "hidden") return null;
  if (atLimit) return <SourceLimitRow icon={icon} title={title} subtitle={subtitle} />;
  const reason = disabledReasonOf(state)?.reason;
  const press = refusal ? () => toast.error(refusal, { group: "mp-channel-limit" }) : onClick;
  const row = (
    <ListRow
      tile={
        <ListTile
          className={live && "text-ink"}
          corner={live && <StatusDot tone="live" className="animate-pulse" />}
        >
          {icon}
        </ListTile>
      }
      name={
        <span title={refusal} data-source={source} className={titleClass}>
          {title}
        </span>
      }
      more={
        reason ?? (
          <span className={`flex items-center gap-2 ${subtitleClass}`}>
            {subtitle}
            {live?.isDrm && <DrmBadge />}
          </span>
        )
      }
      current={isCurrent}
      disabled={reason !== undefined}
      onSelect={busy ? () => {} : press}
      className={busy ? "opacity-40" : undefined}
    />
  );
  if (!reason) return row;
  return (
    <Tooltip>
      <TooltipTrigger asChild>
        <div>{row}</div>
      </TooltipTrigger>
      <TooltipContent>
        <TooltipTitle>{NOT_AVAILABLE_TEXT}</TooltipTitle>
        <TooltipDescription>{reason}</TooltipDescription>
      </TooltipContent>
    </Tooltip>
  );
}
