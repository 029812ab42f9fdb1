import { STATUS_CODES } from "node:http";
import type { TurnFailure } from "#shared/types/chat.ts";
import type { ModelSettings } from "../settings.ts";

/** As the library's errors have them; one without a status never got an answer. */
interface EndpointError extends Error {
  status?: number;
  code?: string | null;
  type?: string;
  headers?: Headers;
  /** The endpoint's own words; also in the middle of a stream, which has no status. */
  error?: unknown;
}

/** Of an endpoint that has taken a question and said nothing for too long. */
export const silentCode = "silent";

const usualPauseMs = 10_000;

/** The endpoint did not like how it was asked. */
export function isRefusedRequest(error: unknown): boolean {
  return [400, 422].includes((error as EndpointError).status ?? 0);
}

export function isTooLong(error: unknown): boolean {
  const { code, message, status } = error as EndpointError;
  if (!isRefusedRequest(error) && status !== 413) return false;
  return (
    code === "context_length_exceeded" ||
    /(context|prompt|input).{0,60}(too (long|large)|exceed|maximum)|exceeds?.{0,40}context|maximum context/i.test(
      message,
    )
  );
}

/** How many tokens the model takes, if the refusal of a longer question says so. */
export function namedLength(error: unknown): number | null {
  const { message } = error as EndpointError;
  const [, before, behind] =
    /(?:maximum|limit|context (?:length|size|window))\b[^\d.]{0,40}(\d[\d,]{2,})|(?<![\d,])(\d[\d,]{2,}) (?:tokens? )?(?:maximum|limit)/i.exec(
      message,
    ) ?? [];
  const named = before ?? behind;
  return named ? Number(named.replaceAll(",", "")) : null;
}

/** The model takes none at all. Else the refusal may mean one damaged picture. */
export function takesNoPictures(refusal: string): boolean {
  return (
    /(n't|\b(not?|only|without|unable)\b).{0,60}\b(support|accept|take|allow|model|endpoint)|text.only/i.test(
      refusal,
    ) && /\b(image|picture|vision|multi.?modal)/i.test(refusal)
  );
}

/** How many milliseconds later the endpoint may well take what it has not taken now, or null. */
export function pauseAfter(error: unknown, { url }: ModelSettings): number | null {
  const { status, code, headers, error: said } = error as EndpointError;
  const isAway = status === undefined ? !said : [408, 429].includes(status) || status > 500;
  if (!isAway || code === silentCode || isUnpaid(error) || isRefusedHere(error, url)) return null;
  return Math.max(usualPauseMs, 1000 * Number(headers?.get("Retry-After")) || 0);
}

function isUnpaid(error: unknown): boolean {
  const { status, code, type } = error as EndpointError;
  return status === 402 || [code, type].includes("insufficient_quota");
}

/** On this machine nobody listens there: somebody has to start the program. */
function isRefusedHere(error: unknown, url: string): boolean {
  const { cause } = ((error as Error).cause ?? {}) as { cause?: { code?: string } };
  return cause?.code === "ECONNREFUSED" && /^(localhost$|127\.|\[::1)/.test(new URL(url).hostname);
}

/** One sentence that says what is wrong in the words of the endpoint, and one that says what to do. */
export function failureOf(error: unknown, model: string, settings: ModelSettings): TurnFailure {
  const { status, code, headers, message } = error as EndpointError;
  const host = new URL(settings.url).host;
  const isPage = /^(\d{3} )?\s*<(!doctype|html|head|body|\?xml)/i.test(message);
  const said = isPage
    ? `${host} has answered with the status ${status} (${STATUS_CODES[status ?? 0]}).`
    : wordsOf(message, settings);
  const isOfQuestion = isTooLong(error) || isRefusedRequest(error) || status === 404;
  const unavailable = (text: string) => ({
    code: "model_unavailable",
    isOutage: !isOfQuestion,
    text,
  });
  if (code === silentCode) {
    return unavailable(
      `The model at ${host} has kept silent for 15 minutes. Try again, or choose another model.`,
    );
  }
  if (status === 200) {
    return unavailable(
      `${host} has answered with a web page. Check MODEL_URL and start the service again.`,
    );
  }
  if (isTooLong(error)) {
    return unavailable(
      `This is more than the model "${model}" takes. Choose one that takes more, or write less at once.`,
    );
  }
  if (isUnpaid(error)) {
    return unavailable(`${said} Add credit to your account at ${host}, then try again.`);
  }
  if (status === 401 || status === 403) {
    return unavailable(`${said} Start the service again with a MODEL_KEY that ${host} takes.`);
  }
  if (status === 404) {
    return unavailable(
      `${said} Choose another model than "${model}", or check MODEL_URL and start the service again.`,
    );
  }
  if (status === 429) {
    const seconds = Number(headers?.get("Retry-After"));
    return unavailable(
      `${said} Try again ${seconds > 0 ? `in ${durationOf(seconds)}` : "in a while"}.`,
    );
  }
  if (status === undefined) {
    return unavailable(
      `No model answers at ${host}. Start it there, or start the service with another MODEL_URL, then try again.`,
    );
  }
  return unavailable(`${said} Try again, or choose another model.`);
}

function durationOf(seconds: number): string {
  return seconds < 120 ? `${Math.ceil(seconds)} seconds` : `${Math.ceil(seconds / 60)} minutes`;
}

/** What an endpoint says may repeat the key that it was given. */
function wordsOf(message: string, { key }: ModelSettings): string {
  const text = message
    .replace(/^\d{3} /, "")
    .replace(/\s+/g, " ")
    .trim();
  const hidden = key ? text.replaceAll(key, "…") : text;
  const [sentence = hidden] = /^.{1,300}?[.!?](?=\s|$)/.exec(hidden) ?? [hidden.slice(0, 300)];
  return /[.!?]$/.test(sentence) ? sentence : `${sentence}.`;
}
