const parts = { presentation: "", upload: "" };
let plainTitle = "";

/** Shows in the browser's tab what its page is doing; an empty text takes that away. */
export function setTitlePart(name: keyof typeof parts, text: string): void {
  if (!parts.presentation && !parts.upload) plainTitle = document.title;
  parts[name] = text;
  document.title = Object.values(parts).filter(Boolean).join(" · ") || plainTitle;
}
