import { apiErrorStatus } from "../api/errors";
import type { SessionUser } from "../stores/identityState";

export type OAuthExchangeOutcome =
  | { status: "signed-in"; user: SessionUser; token?: string; recovered: boolean }
  | { status: "failed"; httpCode: number | null; error: unknown };

interface ExchangeCalls {
  exchange: (code: string) => Promise<{ token?: string }>;
  getMe: () => Promise<SessionUser | undefined>;
}

const CODE_USED = 404;

/** Windows delivers one sign-in on two ways, and a code is good only once. */
const handledCodes = new Map<string, Promise<OAuthExchangeOutcome>>();

export function isNewOAuthCode(code: string): boolean {
  return !handledCodes.has(code);
}

export function exchangeOAuthCodeOnce(code: string, calls: ExchangeCalls): Promise<OAuthExchangeOutcome> {
  const running = handledCodes.get(code) ?? exchangeCode(code, calls);
  handledCodes.set(code, running);
  return running;
}

async function exchangeCode(code: string, { exchange, getMe }: ExchangeCalls): Promise<OAuthExchangeOutcome> {
  let token: string | undefined;
  try {
    token = (await exchange(code)).token;
  } catch (error) {
    const httpCode = apiErrorStatus(error) ?? null;
    const user = httpCode === CODE_USED ? await getMe().catch(() => undefined) : undefined;
    return user?.id ? { status: "signed-in", user, recovered: true } : { status: "failed", httpCode, error };
  }
  try {
    const user = await getMe();
    if (user?.id) return { status: "signed-in", user, token, recovered: false };
    return { status: "failed", httpCode: null, error: new Error("no user after exchange") };
  } catch (error) {
    return { status: "failed", httpCode: apiErrorStatus(error) ?? null, error };
  }
}
