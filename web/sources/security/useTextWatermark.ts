import { useCallback, useEffect, useRef, useState } from "react";
import type { WatermarkSize } from "../../overlays/watermark/watermarkGeometry";
import { sharedStore, useAtom, useAtomValue } from "../../stores/sharedStore";
import { useSetWatermark } from "../../streaming/setWatermark";
import {
  watermarkPositionAtom,
  watermarkSizeAtom,
  watermarkTextAtom,
} from "../../streaming/store/streamingState";
import { nearestPlacement, type WatermarkPlacement } from "./watermarkPlacements";

/** Viewers need not see every letter appear. */
const TYPING_PAUSE_MS = 400;

const isShown = (text: string) => text.trim() !== "";

/** The watermark as its form edits it; the presentation carries it at once. */
export function useTextWatermark() {
  const setWatermark = useSetWatermark();
  const storedText = useAtomValue(watermarkTextAtom);
  const [size, storeSize] = useAtom(watermarkSizeAtom);
  const [isOn, setOn] = useState(() => isShown(storedText));
  const [text, setText] = useState(storedText);
  const [placement, setPlacement] = useState(() => nearestPlacement(sharedStore.get(watermarkPositionAtom)));
  const appliedText = useRef(storedText);
  const typing = useRef<{ finish: () => void; timer: ReturnType<typeof setTimeout> }>(undefined);

  const endTyping = useCallback(() => {
    clearTimeout(typing.current?.timer);
    typing.current = undefined;
  }, []);

  function apply(change: {
    isOn?: boolean;
    text?: string;
    placement?: WatermarkPlacement;
    size?: WatermarkSize;
  }) {
    endTyping();
    const wanted = { isOn, text, placement, ...change };
    appliedText.current = wanted.isOn ? wanted.text : "";
    setWatermark(appliedText.current, wanted.placement.x, wanted.placement.y, change.size);
  }

  // Whoever types a text and closes the form at once takes it for shown.
  useEffect(() => () => typing.current?.finish(), []);

  // Taking the source away also takes its watermark, and a resumed presentation brings its own: the form must show that.
  useEffect(() => {
    if (storedText === appliedText.current) return;
    appliedText.current = storedText;
    endTyping();
    setOn(isShown(storedText));
    if (!isShown(storedText)) return;
    setText(storedText);
    setPlacement(nearestPlacement(sharedStore.get(watermarkPositionAtom)));
  }, [storedText, endTyping]);

  return {
    isOn,
    text,
    placement,
    size,
    switchTo(next: boolean) {
      setOn(next);
      apply({ isOn: next });
    },
    type(next: string) {
      setText(next);
      if (!isOn) return;
      endTyping();
      const finish = () => apply({ text: next });
      typing.current = { finish, timer: setTimeout(finish, TYPING_PAUSE_MS) };
    },
    place(next: WatermarkPlacement) {
      setPlacement(next);
      if (isOn) apply({ placement: next });
    },
    resize(next: WatermarkSize) {
      storeSize(next);
      if (isOn) apply({ size: next });
    },
  };
}
