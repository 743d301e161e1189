import type { Page } from "playwright-core";

/** Notices stay until somebody closes them: on a busy machine they would go before the scenario has come to them. */
export const keepNotices = (page: Page) =>
  page.addStyleTag({
    content: ".Toastify__progress-bar--animated { animation-play-state: paused !important }",
  });
