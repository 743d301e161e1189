/** Empty outside a meeting's page. */
export function meetingIdOfPage(path = window.location.pathname): string {
  const id = path.match(/\/meeting\/([^/]+)/)?.[1] ?? "";
  try {
    return decodeURIComponent(id);
  } catch {
    return id;
  }
}
