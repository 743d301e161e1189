import { apiErrorCode, apiErrorStatus, failureOf, isApiError } from "../../api/errors";

/** A request for the seat is repeated after these, for the few seconds of a deployment. */
export const DEPLOYMENT_DELAYS_MS = [1_000, 2_000, 3_000];

const WITHOUT_SERVICE: readonly (number | undefined)[] = [502, 503, 504];

/**
 * Whether a request for the seat met a deployment: a load balancer had no service to ask, or a node that doesn't know
 * the session yet.
 */
export const isDeploying = (error: unknown): boolean =>
  WITHOUT_SERVICE.includes(apiErrorStatus(error))
    ? apiErrorCode(error) === undefined
    : failureOf(error) === "unauthorized";

/** The service hasn't refused the request: it is repeated. */
export const isOutage = (error: unknown): boolean =>
  (isApiError(error) && error.isSilent) || isDeploying(error);
