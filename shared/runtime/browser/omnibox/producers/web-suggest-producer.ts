/*
 * Turns the search engine's proposals into search rows. Before any request, fetch gives null for
 * private or disallowed use, for addresses, and for texts that are too short or look like a path
 * or a user name. It then spaces the requests, and map drops what is already listed.
 */
import { webSuggestUrl } from "../../../../url/web-search.ts";
import type { SuggestionCandidate } from "../rank-suggestions.ts";
import { searchSuggestion } from "../suggestion-rows.ts";
import { AsyncSuggestionProducer } from "./async-producer.ts";
import { fallingScore } from "./source-scores.ts";

const WEB_SUGGEST_MIN_CHARS = 2;
const WEB_SUGGEST_SPACING_MS = 100;
const WEB_SUGGEST_MAX = 7;

/** Begins with a scheme, as of a file on this device, or with a place there. */
const addressStart = /^([a-z][a-z\d+.-]*:\S|~?[/\\]|\.\.?\/)/i;

/** May become "name:password@host" by the next letters. */
const userStart = /^[^\s/?#:@]+[:@]\S*$/;

/** What others look for who begin with the same words, as the search engine tells. */
export class WebSuggestProducer extends AsyncSuggestionProducer<string[]> {
  readonly requiresBrowse = true;
  /**
   * Makes the first wait negative, so that no timer is set for it.
   */
  private lastSuggestRequestAt = Number.NEGATIVE_INFINITY;

  protected async fetch(text: string, signal: AbortSignal): Promise<string[] | null> {
    const { address, apiBaseUrl, engine } = this.typed;
    const isAllowed = engine.canBrowse && !engine.isPrivate && engine.runtime?.webSuggestEnabled;
    if (!isAllowed || address || text.length < WEB_SUGGEST_MIN_CHARS) return null;
    if (addressStart.test(text) || userStart.test(text)) return null;
    // If the last request left 30 ms ago, 70 ms remain to wait.
    const waitMs = this.lastSuggestRequestAt + WEB_SUGGEST_SPACING_MS - performance.now();
    if (waitMs > 0) await new Promise((resolve) => setTimeout(resolve, waitMs));
    // The text may have changed during the wait. Leaving before the time is noted keeps a request
    // that was not sent from delaying the next.
    if (signal.aborted) return null;
    this.lastSuggestRequestAt = performance.now();
    const answer = await fetch(webSuggestUrl(text, apiBaseUrl), { signal });
    // The texts are the second item of the answer. Any other shape ends as null, and broken JSON
    // throws, which ask turns into null.
    const texts: unknown = answer.ok ? (await answer.json())?.[1] : null;
    return Array.isArray(texts) ? texts.filter((found) => typeof found === "string") : null;
  }

  protected map(texts: string[]): SuggestionCandidate[] {
    const { apiBaseUrl, pages, text } = this.typed;
    const shown = new Set([text, ...pages.map(({ title, url }) => title || url)].map(lowerCase));
    return texts
      .filter((found) => {
        const isNew = !shown.has(lowerCase(found));
        // Also drops repeats within the answer that differ only in case.
        shown.add(lowerCase(found));
        return isNew;
      })
      .slice(0, WEB_SUGGEST_MAX)
      .map((found, place) => ({
        score: fallingScore(place),
        suggestion: searchSuggestion(found, apiBaseUrl),
      }));
  }
}

const lowerCase = (text: string) => text.toLowerCase();
