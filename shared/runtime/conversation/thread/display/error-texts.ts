/*
 * Turns error codes and raw failure texts into translated words for the reader. One table covers
 * messages refused before a turn, another covers turns that failed, and a third path cleans free
 * text that came with no code. Texts are translated inside functions, so each call uses the
 * language active at that moment.
 */
import { t } from "@lingui/core/macro";
import { parseRecord, textOf } from "../../../../json.ts";
import { isWatchHandoffText } from "../protocol/failure-texts.ts";

export type BannerHandler = "retry" | "continue" | "sign-in";

export interface BannerAction {
  label: string;
  handler: BannerHandler;
  variant: "primary";
}

export interface ErrorBanner {
  title: string;
  message: string;
  actions: BannerAction[];
}

/**
 * The handler is the key for its label, so a new `BannerHandler` needs an entry here before
 * `labels[handler]` compiles.
 */
export function bannerAction(handler: BannerHandler): BannerAction {
  const labels = { retry: t`Retry`, continue: t`Continue`, "sign-in": t`Log in` };
  return { label: labels[handler], handler, variant: "primary" };
}

function card(title: string, message: string, ...handlers: BannerHandler[]): ErrorBanner {
  return { title, message, actions: handlers.map(bannerAction) };
}

/** What is shown when a message was refused before its turn began; null for an unknown code. */
export function chatErrorCard(code: string | undefined): ErrorBanner | null {
  switch (code) {
    case "rate_limited":
      return card(t`Too many requests`, t`Please wait a moment and try again.`, "retry");
    case "model_unavailable":
      return card(t`Model unavailable`, t`Try a different model or retry later.`, "retry");
    case "auth_required":
      return card(t`Sign in required`, t`Log in to continue.`, "sign-in");
    case "offline":
      return card(t`You're offline`, t`Check your internet connection and try again.`, "retry");
    case "no_space":
      return card(t`No space selected`, t`Select or create a space to start chatting.`);
    // Null rather than a general card leaves the fallback to the caller, which can take
    // `genericErrorCard`.
    default:
      return null;
  }
}

export function genericErrorCard(): ErrorBanner {
  return card(t`Something went wrong`, t`Please try again.`, "retry");
}

/** What is shown when a turn has failed. */
export function streamErrorKind(code: string | undefined, text: string) {
  const passing = (title: string, message: string) => ({ title, message, retryable: true });
  const lasting = (title: string, message: string) => ({ title, message, retryable: false });
  const own = text.trim();
  switch (code) {
    case "api_overload":
      return passing(t`AI service overloaded`, t`Try again in a moment.`);
    case "rate_limited":
      return passing(t`Too many requests`, t`The AI service rate-limited this request.`);
    case "timeout":
      return passing(t`Request timed out`, t`No response was received in time.`);
    case "model_stream_silent":
      return passing(
        t`The AI stopped responding`,
        t`Stream updates stopped arriving. Try again in a moment.`,
      );
    case "prompt_too_long":
      return lasting(
        t`Conversation too long`,
        t`The model can't process this much context. Try starting a new thread.`,
      );
    case "prompt_empty":
      return passing(
        t`Nothing to send`,
        t`The request had no content to send to the model. Try again.`,
      );
    case "invalid_api_key":
      return lasting(
        t`AI service authentication failed`,
        t`There was an authentication issue with the AI service.`,
      );
    case "service_unavailable":
      return passing(t`Tovane is temporarily unavailable`, t`Please try again in a moment.`);
    case "model_unavailable":
      return passing(
        t`Model unavailable`,
        own || t`This model isn't available. Try a different model.`,
      );
    case "content_policy":
      return lasting(t`Request blocked`, own || t`The AI service blocked this request.`);
    case "unexpected":
      return passing(t`Something went wrong`, own || t`Something went wrong during generation.`);
    default:
      // An unknown code counts as lasting, so it earns no retry, and its text is passed on
      // untrimmed.
      return lasting(t`Something went wrong`, text);
  }
}

/**
 * Kept untranslated because it is compared with incoming text. A change of a single character
 * would let the English sentence through to every reader.
 */
const serviceUnavailableText = "Tovane is temporarily unavailable. Please try again in a moment.";

/**
 * Only an exact match is replaced, so callers trim first. The title of the kind is dropped,
 * leaving just its message; other text, even an empty one, comes back unchanged.
 */
export function localizeServiceUnavailable(text: string): string {
  return text === serviceUnavailableText
    ? streamErrorKind("service_unavailable", "").message
    : text;
}

/**
 * Null means that nothing readable was found, and callers supply their own sentence then. That
 * covers null, undefined, blank text and answers that `wordsIn` rejects.
 */
export function normalizeFailureText(failure: string | null | undefined): string | null {
  const text = wordsIn(failure?.trim() ?? "");
  if (!text) return null;
  // Words of the protocol mean nothing to a reader.
  return isWatchHandoffText(text)
    ? t`The live connection dropped before a reply was saved.`
    : localizeServiceUnavailable(text);
}

/** What refuses a request may answer with a record, and what stands before the service with a page of its own. */
function wordsIn(answer: string): string | undefined {
  // Drops markup and a bare status such as "Server returned HTTP 502". The `$` belongs to the
  // second alternative alone, so any text that begins with "<" is dropped, while a status followed
  // by more words is kept.
  if (/^(<|Server returned HTTP \d+$)/.test(answer)) return undefined;
  const record = parseRecord(answer);
  // A record with neither field yields undefined, so raw JSON never reaches the reader.
  return record ? (textOf(record.message) ?? textOf(record.error)) : answer;
}
