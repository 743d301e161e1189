/** The range of the page's slider, outside which the desktop process takes no value. */
export const SCREENSHARE_BITRATE_MIN_BPS = 4_000_000;
export const SCREENSHARE_BITRATE_MAX_BPS = 20_000_000;
