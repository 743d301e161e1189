import { type ReactElement, useId, useState } from "react";
import {
  Area,
  AreaChart,
  CartesianGrid,
  Line,
  LineChart,
  ResponsiveContainer,
  Tooltip,
  XAxis,
  YAxis,
} from "recharts";
import type { TransferPoint, WorkspaceUsage } from "../../api/workspacesApi";
import { SingleSelect } from "../../ui/SingleSelect";
import {
  type ChartRange,
  curveFor,
  formatBytesShort,
  formatDayMonth,
  formatGbTick,
  formatTooltipDate,
  MAX_AXIS_TICKS,
  niceScale,
  RANGE_OPTIONS,
  thinTicks,
  toGbPoints,
} from "./dataTransferChart";

const COLORS = { upload: "var(--ink)", download: "var(--neutral-6)" };
const MARGIN = { top: 8, right: 24, bottom: 0, left: 0 };
const AXIS = { axisLine: false, tickLine: false, tick: { fill: "var(--ink-muted)", fontSize: 12 } };
const VALUE_AXIS = { ...AXIS, width: 52, tickMargin: 6, interval: 0 };
const SERIES = {
  strokeWidth: 2,
  dot: false,
  activeDot: { r: 4, stroke: "var(--page)" },
  isAnimationActive: false,
};
const TOOLTIP = { cursor: { stroke: "var(--line-field)", strokeDasharray: "4 4" }, isAnimationActive: false };
/** What a label such as "28/12" needs, with a gap to the next. */
const DATE_LABEL_PX = 40;
/** Labels have one decimal: on a shorter axis several would read the same. */
const MIN_AXIS_GB = 0.5;

export function RangeSelect({
  value,
  onChange,
}: {
  value: ChartRange;
  onChange: (range: ChartRange) => void;
}) {
  return (
    <SingleSelect
      ariaLabel="Time range"
      options={RANGE_OPTIONS}
      value={value}
      onChange={onChange}
      selectedStyle="highlight"
      align="end"
      className="h-8 w-auto bg-transparent text-body-sm font-medium"
      contentClassName="w-36"
    />
  );
}

export function TransferLegend() {
  return (
    <p className="flex gap-4 text-body-xs text-ink-muted">
      {Object.entries({ Upload: COLORS.upload, Download: COLORS.download }).map(([label, background]) => (
        <span key={label} className="flex items-center gap-1.5">
          <span aria-hidden className="h-0.5 w-3" style={{ background }} />
          {label}
        </span>
      ))}
    </p>
  );
}

export function PublishHoursChart({ series }: { series: WorkspaceUsage["publishHoursSeries"] }) {
  const gradientId = useId();
  const { max, ticks } = niceScale(Math.max(0, ...series.map(({ hours }) => hours)));
  return (
    <DailyChart heightPx={256} days={series}>
      {(dateAxis) => (
        <AreaChart data={series} margin={MARGIN} aria-label="Presentation hours by day">
          <defs>
            <linearGradient id={gradientId} x1="0" y1="0" x2="0" y2="1">
              <stop offset="0" stopColor={COLORS.upload} stopOpacity={0.12} />
              <stop offset="1" stopColor={COLORS.upload} stopOpacity={0} />
            </linearGradient>
          </defs>
          {dateAxis}
          <YAxis {...VALUE_AXIS} width={40} domain={[0, max]} ticks={ticks} />
          <Tooltip {...TOOLTIP} content={<HoursTooltip />} />
          <Area
            {...SERIES}
            dataKey="hours"
            type={curveFor(series.length)}
            stroke={COLORS.upload}
            fill={`url(#${gradientId})`}
            fillOpacity={1}
          />
        </AreaChart>
      )}
    </DailyChart>
  );
}

/** The usage tab's chart: low, without a grid. */
export function DataChart({ series }: { series: readonly TransferPoint[] }) {
  const gigabytes = toGbPoints(series).flatMap(({ upload, download }) => [upload, download]);
  const { max, ticks } = niceScale(Math.max(MIN_AXIS_GB, ...gigabytes));
  return (
    <TransferChart heightPx={256} points={series}>
      <YAxis {...VALUE_AXIS} domain={[0, max]} ticks={ticks} tickFormatter={formatGbTick} />
    </TransferChart>
  );
}

/** The Overview's chart: tall, with a grid. */
export function DataTransferChart({ points }: { points: readonly TransferPoint[] }) {
  return (
    <TransferChart heightPx={400} points={points}>
      <CartesianGrid vertical={false} stroke="var(--line)" />
      <YAxis {...VALUE_AXIS} tickCount={10} allowDecimals={false} tickFormatter={formatGbTick} />
    </TransferChart>
  );
}

interface TransferChartProps {
  heightPx: number;
  points: readonly TransferPoint[];
  /** The value axis, and the grid if there is one. */
  children: ReactElement | ReactElement[];
}

function TransferChart({ heightPx, points, children }: TransferChartProps) {
  return (
    <DailyChart heightPx={heightPx} days={points}>
      {(dateAxis) => (
        <LineChart data={toGbPoints(points)} margin={MARGIN} aria-label="Upload and download by day">
          {children}
          {dateAxis}
          <Tooltip {...TOOLTIP} content={<TransferTooltip />} />
          <TransferSeries type={curveFor(points.length)} />
        </LineChart>
      )}
    </DailyChart>
  );
}

export function TransferSeries({ type }: { type: ReturnType<typeof curveFor> }) {
  return (
    <>
      <Line {...SERIES} dataKey="download" type={type} stroke={COLORS.download} />
      <Line {...SERIES} dataKey="upload" type={type} stroke={COLORS.upload} />
    </>
  );
}

interface DailyChartProps {
  heightPx: number;
  days: readonly { date: string }[];
  children: (dateAxis: ReactElement) => ReactElement;
}

/** Fills the card's width, and labels fewer days where the usual number would overlap. */
function DailyChart({ heightPx, days, children }: DailyChartProps) {
  const [maxTicks, setMaxTicks] = useState(MAX_AXIS_TICKS);
  const fitTicks = (widthPx: number) => {
    const fitting = Math.floor((widthPx - VALUE_AXIS.width) / DATE_LABEL_PX);
    setMaxTicks(Math.max(2, Math.min(MAX_AXIS_TICKS, fitting)));
  };
  const ticks = thinTicks(
    days.map(({ date }) => date),
    maxTicks,
  );
  return (
    <ResponsiveContainer
      height={heightPx}
      onResize={fitTicks}
      className="[&_:focus:not(:focus-visible)]:outline-none"
    >
      {children(
        <XAxis
          {...AXIS}
          dataKey="date"
          ticks={ticks}
          interval={0}
          tickMargin={10}
          tickFormatter={formatDayMonth}
        />,
      )}
    </ResponsiveContainer>
  );
}

/** The chart passes these to its tooltip's content. */
interface TooltipProps<Point> {
  active?: boolean;
  payload?: readonly { payload: Point }[];
}

export function TransferTooltip({ active, payload }: TooltipProps<TransferPoint>) {
  const point = active ? payload?.[0]?.payload : undefined;
  if (!point) return null;
  const lines = [
    `upload: ${formatBytesShort(point.uploadBytes)}`,
    `download: ${formatBytesShort(point.downloadBytes)}`,
  ];
  return <TooltipBox date={point.date} lines={lines} />;
}

function HoursTooltip({ active, payload }: TooltipProps<{ date: string; hours: number }>) {
  const point = active ? payload?.[0]?.payload : undefined;
  return point ? <TooltipBox date={point.date} lines={[`presentation hours: ${point.hours}h`]} /> : null;
}

function TooltipBox({ date, lines }: { date: string; lines: string[] }) {
  return (
    <div className="flex min-w-40 flex-col gap-1 rounded-[8px] border border-line bg-page px-3 py-2 text-body-xs">
      <p className="font-medium">{formatTooltipDate(date)}</p>
      {lines.map((line) => (
        <p key={line} className="text-ink-muted">
          {line}
        </p>
      ))}
    </div>
  );
}
