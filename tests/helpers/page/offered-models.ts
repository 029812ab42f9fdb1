/*
 * Answers the page's requests for chat models from a fixed list. The route lies on the browser
 * context, so its other pages get the same answer, and it catches only requests made after it is
 * set.
 */
import type { Page } from "playwright-core";

/**
 * Shared by the two named models; `auto` goes without.
 */
const efforts = { effortOptions: ["low", "medium", "high"], contextWindow: 200_000 };

const offeredModels = [
  { id: "auto", provider: "tovane" },
  {
    id: "anthropic/claude-sonnet-4.6",
    name: "Claude Sonnet 4.6",
    description:
      "A good all-rounder for everyday work.\nLearn more in the [announcement](https://example.com/announcement).",
    provider: "anthropic",
    defaultEffort: "medium",
    ...efforts,
  },
  {
    id: "anthropic/claude-opus-4.7",
    name: "Claude Opus 4.7",
    provider: "anthropic",
    defaultEffort: "high",
    ...efforts,
  },
];

/** To call before the sign-in. The service of the journeys has only its scripts. */
export async function offerModels(page: Page, models: object[] = offeredModels) {
  await page.context().route("**/chat/models", (route) => route.fulfill({ json: { models } }));
}
