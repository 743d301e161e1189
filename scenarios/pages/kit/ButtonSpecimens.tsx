import { Pause, Repeat, SkipForward } from "lucide-react";
import { useState } from "react";
import { ConnectionStatus } from "../../../web/stores/vocabulary";
import { Button } from "../../../web/ui/Button";
import { IconButton } from "../../../web/ui/IconButton";
import { PresentButton } from "../../../web/ui/PresentButton";
import { Line, Specimen } from "./Specimen";

type Report = (text: string) => void;

const VARIANTS = [
  "primary",
  "secondary",
  "outline",
  "ghost",
  "destructive",
  "brand",
  "neutral",
  "inactive",
] as const;
const SIZES = ["xs", "sm", "md", "lg", "pill"] as const;

export function ButtonSpecimens({ report }: { report: Report }) {
  return (
    <>
      <Specimen title="Buttons" wide>
        <div className="grid grid-cols-[repeat(4,auto)] justify-items-start gap-2 sm:grid-cols-[repeat(8,auto)]">
          {VARIANTS.map((variant) => (
            <Button key={variant} variant={variant} size="sm" onClick={() => report(`${variant} pressed`)}>
              {variant}
            </Button>
          ))}
          {VARIANTS.map((variant) => (
            <Button
              key={variant}
              variant={variant}
              size="sm"
              loading
              onClick={() => report("must not happen")}
            >
              {variant}
            </Button>
          ))}
          {VARIANTS.map((variant) => (
            <Button
              key={variant}
              variant={variant}
              size="sm"
              disabled
              onClick={() => report("must not happen")}
            >
              {variant}
            </Button>
          ))}
        </div>
        <Line className="mt-4">
          {SIZES.map((size) => (
            <Button key={size} size={size}>
              Size {size}
            </Button>
          ))}
          <Button variant="chip" size="xs">
            Chip
          </Button>
        </Line>
        <IconButtons report={report} />
      </Specimen>
      <Specimen title="Present button">
        <Presenting />
        <div className="mt-3 grid grid-cols-2 gap-2">
          <PresentButton janusState={ConnectionStatus.Publishing} isStreaming size="small" />
          <PresentButton
            janusState={ConnectionStatus.Disconnected}
            isStreaming={false}
            size="small"
            isOffline
          />
          <PresentButton
            janusState={ConnectionStatus.Disconnected}
            isStreaming={false}
            size="small"
            hasSource={false}
          />
          <PresentButton
            janusState={ConnectionStatus.Publishing}
            isStreaming
            size="small"
            isLoading
            loadingDirection="stopping"
          />
        </div>
      </Specimen>
    </>
  );
}

function IconButtons({ report }: { report: Report }) {
  const [looping, setLooping] = useState(true);
  return (
    <Line>
      <IconButton label="Pause" onClick={() => report("paused")}>
        <Pause size={16} fill="currentColor" />
      </IconButton>
      <IconButton label="Toggle loop" pressed={looping} onClick={() => setLooping(!looping)}>
        <Repeat size={16} />
      </IconButton>
      <IconButton label="Step forward one frame" disabled>
        <SkipForward size={16} />
      </IconButton>
    </Line>
  );
}

/** Starts and stops as fast as with a service that responds immediately. */
function Presenting() {
  const [streaming, setStreaming] = useState(false);
  const [direction, setDirection] = useState<"starting" | "stopping" | null>(null);
  return (
    <PresentButton
      data-testid="present"
      janusState={streaming ? ConnectionStatus.Publishing : ConnectionStatus.Disconnected}
      isStreaming={streaming}
      isLoading={direction !== null}
      loadingDirection={direction}
      onClick={() => {
        setDirection(streaming ? "stopping" : "starting");
        setTimeout(() => {
          setStreaming(!streaming);
          setDirection(null);
        }, 100);
      }}
    />
  );
}
