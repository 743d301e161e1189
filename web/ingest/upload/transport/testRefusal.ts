import { AxiosError, type AxiosResponse } from "axios";

/** For tests: what the API client rejects with when the service refuses a request. */
export function testRefusal(status: number, data: object = {}, headers: object = {}): AxiosError {
  return new AxiosError(`status ${status}`, undefined, undefined, undefined, {
    status,
    data,
    headers,
  } as AxiosResponse);
}
