import { atom, sharedStore } from "../../stores/sharedStore";

/** How this page's own publisher gets the frames of its file; null while it publishes none. */
export const webFileFramePathAtom = atom<"webcodecs" | "canvas" | null>(null);

export const getWebFileFramePath = () => sharedStore.get(webFileFramePathAtom);
