/*
 * Collects ICE candidate errors in a list that the caller owns and that is changed in place. Each
 * error is first normalized, then either raises the count of a matching record or is appended
 * while there is room.
 */
import { compactProps } from "../compactProps";
import { sanitizeAddress, sanitizePort } from "./addresses";
import { normalizeIceServerUrl } from "./iceServers";
import { redactTelemetryText } from "./redaction";

const MAX_ICE_ERRORS = 8;
const MAX_ICE_ERROR_TEXT = 128;

export type IceCandidateError = {
  url?: string | null;
  errorCode?: number | null;
  errorText?: string | null;
  address?: string | null;
  port?: number | null;
};

export type IceErrorRecord = {
  errorCode: number;
  count: number;
  url?: string;
  errorText?: string;
  address?: string;
  port?: number;
};

/** Browsers repeat the same error for every interface and retry: repeats are counted, not listed. */
export function addIceCandidateError(
  errors: IceErrorRecord[],
  error: IceCandidateError,
  max = MAX_ICE_ERRORS,
): void {
  const code = error.errorCode;
  // A missing, fractional or out-of-range code, such as 1000, becomes 0, so such errors are still
  // recorded and share one code.
  const errorCode = typeof code === "number" && Number.isInteger(code) && code >= 0 && code <= 999 ? code : 0;
  const url = normalizeIceServerUrl(error.url);
  const address = sanitizeAddress(error.address);
  // Compares normalized values, so different spellings of one server URL match. Port and text
  // aren't compared: the record keeps those of the first occurrence.
  const known = errors.find(
    (record) => record.url === url && record.errorCode === errorCode && record.address === address,
  );
  if (known) {
    known.count += 1;
  } else if (errors.length < max) {
    // The text is redacted before it is cut to 128 characters; cutting first could split a
    // sensitive part so that redaction no longer recognizes it. A port is recorded only along with
    // an address.
    errors.push({
      errorCode,
      count: 1,
      ...compactProps({
        url,
        errorText: error.errorText && redactTelemetryText(error.errorText).slice(0, MAX_ICE_ERROR_TEXT),
        address,
        port: address && sanitizePort(error.port),
      }),
    });
  }
}
