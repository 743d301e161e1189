import { AxiosError, type AxiosRequestConfig, type AxiosResponse } from "axios";
import { apiClient } from "./client";
import type { Reader } from "./readJson";

/** What is not the expected JSON, such as a proxy's page, counts as no response at all. */
export async function bodyOf<Body>(
  request: Promise<AxiosResponse<unknown>>,
  read: Reader<Body>,
): Promise<Body> {
  const { data, config } = await request;
  const body = read(data);
  if (body !== undefined) return body;
  const message = `Unusable response to ${config.method?.toUpperCase()} ${config.url}`;
  throw new AxiosError(message, AxiosError.ERR_BAD_RESPONSE, config);
}

export const getJson = <Body>(path: string, read: Reader<Body>, options?: AxiosRequestConfig) =>
  bodyOf(apiClient.get(path, options), read);

export const postJson = <Body>(
  path: string,
  body: unknown,
  read: Reader<Body>,
  options?: AxiosRequestConfig,
) => bodyOf(apiClient.post(path, body, options), read);
