/** Tools whose windows must not be presented: what they show is not released. */
export const BLOCKED_APPS = [
  "DaVinci Resolve",
  "Avid Media Composer",
  "Premiere Pro",
  "Adobe Premiere",
  "After Effects",
  "Lightworks",
  "Blackmagic Fusion",
  "Flame",
  "Colorfront",
  "Transkoder",
  "On-Set Dailies",
  "Pro Tools",
  "ProTools",
  "Nuendo",
  "Cubase",
  "Logic Pro",
  "Digital Performer",
  "Ableton Live",
  "Reaper",
  "Audiomovers",
  "ListenTo",
  "Maya",
  "Blender",
  "Unity",
  "Unreal",
  "Rhino",
  "SketchUp",
  "Final Draft",
  "Scriptation",
  "Storyboarder",
  "FrameForge",
  "QTake",
  "MediaSilo",
  "Flow Capture",
  "Production Pro",
] as const;

const lowerCased = BLOCKED_APPS.map((name) => name.toLowerCase());

/** Plain text search: a window that only mentions such a tool is hidden too. */
export function isBlockedApp(text: string): boolean {
  const lower = text.toLowerCase();
  return lowerCased.some((name) => lower.includes(name));
}
