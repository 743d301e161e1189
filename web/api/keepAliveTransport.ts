import type { AxiosRequestConfig } from "axios";

/** Request options for calls that must reach the service while the page unloads. */
export const keepAliveTransport: AxiosRequestConfig = {
  adapter: "fetch",
  fetchOptions: { keepalive: true },
};
