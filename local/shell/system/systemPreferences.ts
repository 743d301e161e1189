export const systemPreferences = {
  /** Only macOS asks people for permission. */
  getMediaAccessStatus: (): string => "granted",
};
