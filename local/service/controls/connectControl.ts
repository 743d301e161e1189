import type { ControlActions } from "./controlActions";

/** The service's controls, each returning a promise. */
export type Control = {
  [Action in keyof ControlActions]: (
    ...values: Parameters<ControlActions[Action]>
  ) => Promise<Awaited<ReturnType<ControlActions[Action]>>>;
};

export function connectControl(origin: string): Control {
  return new Proxy({} as Control, {
    get: (_target, action) => {
      // A control that is awaited or returned from an async function is asked for its "then".
      if (typeof action !== "string" || action === "then") return undefined;
      return async (...values: unknown[]) => {
        const response = await fetch(`${origin}/__control/${action}`, {
          method: "POST",
          headers: { "content-type": "application/json", "x-local-control": "1" },
          body: JSON.stringify(values),
        });
        const answer = await response.json();
        if (!response.ok) throw new Error(`${action}: ${answer.message}`);
        return answer.result;
      };
    },
  });
}
