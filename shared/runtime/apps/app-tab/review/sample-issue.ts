/*
 * Maps the issue named by a scenario to the problem card that the preview shows. Two of the cases
 * share a card with a computer picker, two use previewFailure, and the full slots have a shape of
 * their own. The handlers do no work but pass a label to the review mock. Each call builds a new
 * card, with times counted from that moment.
 */
import { type PreviewIssue, previewFailure } from "../preview-issue.ts";
import type { AppReviewMock } from "./app-review-mock.ts";
import type { ReviewScenario } from "./review-scenarios.ts";

const minuteMs = 60_000;

/** The problem card of a sample, whose actions are only told of. */
export function sampleIssue(
  issue: NonNullable<ReviewScenario["issue"]>,
  review: AppReviewMock,
): PreviewIssue {
  // Shared by the stopped preview and the full slots, so both report the same label.
  const retry = () => review.simulate("Retry preview");
  // There is no default: each case returns, and under strict type checks an issue added to
  // ReviewScenario without a case here fails to compile, as the function could then end without a
  // card.
  switch (issue) {
    case "computer":
      return anotherComputer(
        "Choose a computer",
        "This app needs an available computer before the preview can run.",
        review,
      );
    case "folder":
      return anotherComputer(
        "Checkout not found",
        "The selected computer no longer has this app checkout.",
        review,
      );
    case "repo":
      // Has no list of actions, unlike the stopped preview below.
      return previewFailure(
        "Source repo is gone",
        "This app can't run because its source repo no longer exists.",
      );
    case "preview":
      return previewFailure("Preview stopped unexpectedly", "The preview process failed.", [
        { label: "Retry", variant: "primary", handler: retry },
        {
          label: "Show logs",
          variant: "secondary",
          handler: () => review.simulate("Show preview logs"),
        },
      ]);
    case "slots":
      return {
        kind: "slots-full",
        title: "Too many draft previews running",
        description: "Three draft previews are already running. Stop one below to start this app.",
        maxSlots: 3,
        runningApps: [
          {
            appId: "mock-app-1",
            componentId: "mock-ui-1",
            appName: "Marketing dashboard",
            startedAt: Date.now() - 2 * minuteMs,
          },
          {
            appId: "mock-app-2",
            componentId: "mock-ui-2",
            appName: "Sales tracker",
            startedAt: Date.now() - 8 * minuteMs,
          },
        ],
        onRetry: retry,
      };
  }
}

function anotherComputer(title: string, description: string, review: AppReviewMock): PreviewIssue {
  // The same label is reported for a missing computer and a missing checkout; the cards differ in
  // title and description alone.
  const handler = () => review.simulate("Clone app files");
  return {
    kind: "simple",
    title,
    description,
    showComputerPicker: true,
    actions: [{ label: "Clone app files", variant: "primary", handler }],
  };
}
