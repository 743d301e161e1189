export function fileExtensionOf(name: string | null | undefined): string | undefined {
  return /\.([a-z0-9]{1,5})$/i.exec(name?.trim() ?? "")?.[1]?.toLowerCase();
}

/** A demuxer names every format it reads as one, such as "mov,mp4,m4a": the file's extension picks among them. */
export function containerOf(
  container: string | null | undefined,
  filePath: string | null | undefined,
): string | undefined {
  const extension = fileExtensionOf(filePath);
  if (!container) return extension;
  const formats = container
    .toLowerCase()
    .split(",")
    .map((format) => format.trim());
  return extension && formats.includes(extension) ? extension : formats[0];
}
