const THREAD_FORMS = [
  /19:([0-9a-f]+)@thread\.tacv2/i,
  /19:meeting_([a-z0-9]+)@thread\.v2/i,
  /19:(?:meeting_)?([^@]+)@thread/,
  /#(\d{10,})$/,
];

function decodeThread(threadId: string): string {
  try {
    const decoded = atob(threadId);
    return decoded.includes("@thread") ? decoded : threadId;
  } catch {
    return threadId;
  }
}

/** Teams names a meeting by its chat thread, plainly or in base64. */
export function teamsMeetingIdFromThread(threadId: string): string | undefined {
  const thread = decodeThread(threadId);
  return THREAD_FORMS.map((form) => form.exec(thread)?.[1]).find(Boolean);
}
