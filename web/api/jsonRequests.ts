import { noteMismatch } from "../lib/mismatches";
import { reportedPath } from "../platform/redactUrl";
import { apiClient, type RequestOptions } from "./client";
import { ApiError } from "./errors";
import type { ApiResponse } from "./http";
import type { Reader } from "./readJson";

/** Rejects when the body is not the expected JSON. */
export async function bodyOf<Body>(request: Promise<ApiResponse>, read: Reader<Body>): Promise<Body> {
  const response = await request;
  const body = read(response.data);
  if (body !== undefined) return body;
  const { method, path } = response.request;
  noteMismatch(
    `response to ${method} ${reportedPath(path)}`,
    `a ${typeof response.data} without what is needed`,
  );
  throw new ApiError(`Unusable response to ${method} ${path}`, response.request, response);
}

export const getJson = <Body>(path: string, read: Reader<Body>, options?: RequestOptions) =>
  bodyOf(apiClient.get(path, options), read);

export const postJson = <Body>(path: string, body: unknown, read: Reader<Body>, options?: RequestOptions) =>
  bodyOf(apiClient.post(path, body, options), read);
