import type { Page } from "playwright-core";

/** How many people the service lists as viewers of a meeting. One who leaves still counts for a moment. */
export const viewersOf = (page: Page, meetingId: string): Promise<number> =>
  page.evaluate(async (id) => {
    const answer = await fetch(`/api/v1/meeting/${id}/participants`);
    return (await answer.json()).viewers.total as number;
  }, meetingId);
