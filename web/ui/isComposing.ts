import type { KeyboardEvent } from "react";

const KEY_CODE_OF_INPUT_METHOD = 229;

/**
 * Whether the key belongs to an input method, as for Japanese: Enter accepts a suggestion there, and Escape drops it.
 * Safari has already ended the composition when it reports that key, and only the key code tells.
 */
export const isComposing = ({ nativeEvent }: KeyboardEvent): boolean =>
  nativeEvent.isComposing || nativeEvent.keyCode === KEY_CODE_OF_INPUT_METHOD;
