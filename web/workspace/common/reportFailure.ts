import { apiErrorMessage } from "../../api/errors";
import { toast } from "../../ui/toast";

export const TRY_AGAIN = "Please try again.";

/** The service's own explanation of a failed request, if it gave one. */
export const failureDetail = (error: unknown, fallback = TRY_AGAIN) => apiErrorMessage(error) ?? fallback;

/** Returns an error handler that shows a toast with this title and the service's explanation. */
export const reportFailure = (title: string) => (error: unknown) => {
  toast.error(title, failureDetail(error));
};
