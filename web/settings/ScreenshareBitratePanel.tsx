import { Eye, EyeOff } from "lucide-react";
import { useId, useState } from "react";
import { formatBitrate } from "../lib/formatters";
import { useAtomValue, useSetAtom } from "../stores/sharedStore";
import {
  MAX_SCREENSHARE_BITRATE,
  MIN_SCREENSHARE_BITRATE,
  SCREENSHARE_BITRATE_STEP,
  type ScreenshareBitrateOverride,
  screenshareBitrateUnlockedAtom,
  unlockScreenshareBitrateAtom,
} from "../streaming/screenshareBitrate";
import { Badge } from "../ui/Badge";
import { Button } from "../ui/Button";
import { IconButton } from "../ui/IconButton";
import { InputGroup, InputGroupAddon, InputGroupInput } from "../ui/InputGroup";
import { Slider } from "../ui/Slider";

const BITRATE_PANEL_ROWS = [
  { field: "webrtc", label: "WebRTC screenshare" },
  { field: "buffered", label: "Buffered screenshare (HLS)" },
] as const;

interface ScreenshareBitratePanelProps {
  bitrates: ScreenshareBitrateOverride;
  onChange: (bitrates: ScreenshareBitrateOverride) => void;
  onLock: () => void;
}

/** For testers: fixed bitrates instead of those that the quality settings give. */
export function ScreenshareBitratePanel({ bitrates, onChange, onLock }: ScreenshareBitratePanelProps) {
  const isUnlocked = useAtomValue(screenshareBitrateUnlockedAtom);
  return (
    <section aria-label="Screenshare bitrate" className="border-t border-line pt-4">
      <header className="flex h-6 items-center gap-2">
        <h3 className="text-body-md font-medium">Screenshare bitrate</h3>
        <Badge variant="secondary">Internal</Badge>
        {isUnlocked && (
          <Button variant="ghost" size="xs" className="-mr-2 ml-auto text-ink-muted" onClick={onLock}>
            Lock
          </Button>
        )}
      </header>
      {isUnlocked ? (
        <>
          {BITRATE_PANEL_ROWS.map(({ field, label }) => (
            <BitrateSlider
              key={field}
              label={label}
              value={bitrates[field]}
              onChange={(value) => onChange({ ...bitrates, [field]: value })}
            />
          ))}
          <p className="mt-3 text-body-xs text-ink-muted">Applies to a live share on Save.</p>
        </>
      ) : (
        <UnlockForm />
      )}
    </section>
  );
}

interface BitrateSliderProps {
  label: string;
  value: number | null;
  onChange: (value: number | null) => void;
}

function BitrateSlider({ label, value, onChange }: BitrateSliderProps) {
  const text = value === null ? "Default" : formatBitrate(value);
  return (
    <div className="mt-3">
      <div className="flex h-6 items-center gap-2 text-body-sm">
        {label}
        <span className="ml-auto text-ink-muted">{text}</span>
        {value !== null && (
          <Button
            variant="ghost"
            size="xs"
            className="-mr-2"
            aria-label={`Reset ${label}`}
            onClick={() => onChange(null)}
          >
            Reset
          </Button>
        )}
      </div>
      <Slider
        aria-label={label}
        aria-valuetext={text}
        thumbSize="md"
        className={value === null ? "opacity-50" : undefined}
        min={MIN_SCREENSHARE_BITRATE}
        max={MAX_SCREENSHARE_BITRATE}
        step={SCREENSHARE_BITRATE_STEP}
        value={[value ?? MIN_SCREENSHARE_BITRATE]}
        onValueChange={([next = MIN_SCREENSHARE_BITRATE]) => onChange(next)}
      />
    </div>
  );
}

function UnlockForm() {
  const unlock = useSetAtom(unlockScreenshareBitrateAtom);
  const [phrase, setPhrase] = useState("");
  const [isReadable, setReadable] = useState(false);
  const [isWrong, setWrong] = useState(false);
  const errorId = useId();

  return (
    <form
      className="mt-2"
      onSubmit={(event) => {
        event.preventDefault();
        setWrong(!unlock(phrase.trim()));
      }}
    >
      <div className="flex gap-2">
        <InputGroup className="min-h-9 flex-1">
          <InputGroupInput
            type={isReadable ? "text" : "password"}
            className="h-[34px]"
            aria-label="Password"
            placeholder="Password"
            autoComplete="off"
            maxLength={50}
            aria-invalid={isWrong || undefined}
            aria-describedby={isWrong ? errorId : undefined}
            value={phrase}
            onChange={(event) => {
              setPhrase(event.target.value);
              setWrong(false);
            }}
          />
          <InputGroupAddon align="inline-end" className="pr-1">
            <IconButton
              size="sm"
              label={isReadable ? "Hide password" : "Show password"}
              onClick={() => setReadable(!isReadable)}
            >
              {isReadable ? <EyeOff size={16} /> : <Eye size={16} />}
            </IconButton>
          </InputGroupAddon>
        </InputGroup>
        <Button type="submit" variant="secondary" className="h-9">
          Unlock
        </Button>
      </div>
      <p id={errorId} role="alert" className="mt-1 min-h-4 text-body-xs text-danger">
        {isWrong && "Incorrect password. Please try again."}
      </p>
    </form>
  );
}
