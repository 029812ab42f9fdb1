import { t } from "@lingui/core/macro";
import { textOf } from "../../../json.ts";
import type * as codes from "../../../types/failure-codes.ts";
import { codeText } from "./failure-text.ts";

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

/** The service, or the program of a computer, has not done what it was asked. The message is for people. */
export class CallError extends Error {
  constructor(
    /** What the answer calls it, word for word. Empty where it says nothing. */
    readonly code: string,
    /** Of an answer that came by HTTP. */
    readonly status?: number,
    /** For a code without words. */
    fallback = "",
  ) {
    super(codeText(code) || fallback);
  }
}

/** Undefined for any other failure. */
export function codeOf(error: unknown): string | undefined {
  return error instanceof CallError ? error.code : undefined;
}

export function hasCode(error: unknown, code: (typeof codes)[keyof typeof codes]): boolean {
  return codeOf(error) === code;
}

type PendingResponse = Response | Promise<Response>;

/** Fails with a `CallError` when the service refuses. Where that has no words, `fallback` has them. */
export async function expectOkResponse(
  pending: PendingResponse,
  fallback = wordlessRefusal,
): Promise<void> {
  const response = await pending;
  const { ok, status } = response;
  if (!ok) throw refusalIn(await readBody(response), status, fallback(status));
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

/** What a body says of a failure, else `fallback`. */
export function refusalIn(
  { error }: Record<string, unknown>,
  status: number,
  fallback: string,
): CallError {
  return new CallError(textOf(error) ?? "", status, fallback);
}
