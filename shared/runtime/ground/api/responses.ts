import { t } from "@lingui/core/macro";
import { translateKnown } from "../../../locale/i18n.ts";

/** There is no sign-in that a request could use; the account gate takes over. */
export class AuthRequiredError extends Error {
  override readonly name = "AuthRequiredError";

  constructor() {
    super("Authentication required");
  }
}

export function isAuthRequiredError(error: unknown): error is AuthRequiredError {
  return error instanceof AuthRequiredError;
}

type PendingResponse = Response | Promise<Response>;

/**
 * Fails with the service's own words when it refuses. Where it has none, `fallback` words the
 * failure.
 */
export async function expectOkResponse(
  pending: PendingResponse,
  fallback = wordlessRefusal,
): Promise<void> {
  const response = await pending;
  if (!response.ok) throw new Error(errorText(await readBody(response), fallback(response.status)));
}

/** Mostly that of something between the page and the service. */
function wordlessRefusal(status: number): string {
  return status >= 500
    ? t`The server has a problem (HTTP ${status}). Try again in a moment.`
    : t`The server has refused this (HTTP ${status}).`;
}

/** The body of an answer that is ok; fails as `expectOkResponse` does. */
export async function readJsonResponse<Body = unknown>(
  pending: PendingResponse,
  fallback?: (status: number) => string,
): Promise<Body> {
  const response = await pending;
  await expectOkResponse(response, fallback);
  return response.json();
}

/** The fields of a body, whatever the status; none when it is no JSON record. */
export async function readBody(response: Response): Promise<Record<string, unknown>> {
  const body = await response.json().catch(() => null);
  return body && typeof body === "object" ? body : {};
}

export function errorText({ error }: Record<string, unknown>, fallback: string): string {
  return typeof error === "string" && error ? translateKnown(error) : fallback;
}
