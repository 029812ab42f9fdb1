import type { PreviewIntentControl, PreviewToolbarStatus } from "../preview-phase.ts";

// Only who develops this program reads the texts of the samples, so they have no translations.

/** A state in which the tab of an app can be looked at without such an app. */
export interface ReviewScenario {
  id: string;
  label: string;
  /** The part of the tab that shows the state. */
  view: string;
  group: "Data" | "Preview" | "Problems";
  /** What the app is made of; else it has a page and nothing more. */
  inventory?: "full" | "processes";
  issue?: "computer" | "repo" | "folder" | "slots" | "preview";
  /** While something is awaited. */
  statusText?: string;
  control?: PreviewIntentControl;
  toolbarStatus?: PreviewToolbarStatus;
}

const start = { action: "start", label: "Start" } as const;
const stop = { action: "stop", label: "Stop" } as const;

function startingControl(title: string): PreviewIntentControl {
  return { ...start, title, disabled: true };
}

const scenarios: readonly ReviewScenario[] = [
  {
    id: "loading",
    label: "Loading drive",
    view: "Loading view",
    group: "Data",
    statusText: "Opening app…",
  },
  { id: "idle", label: "Empty draft", view: "Idle prompt view", group: "Data" },
  {
    id: "no-ui",
    label: "Process + skills",
    view: "Development inventory",
    group: "Data",
    inventory: "processes",
  },
  {
    id: "stopped",
    label: "Preview stopped",
    view: "Idle preview view",
    group: "Preview",
    control: { ...start, title: "Start draft preview", disabled: false },
  },
  {
    id: "starting",
    label: "Starting preview",
    view: "Loading view",
    group: "Preview",
    statusText: "Starting app preview…",
    control: startingControl("Starting app preview…"),
    toolbarStatus: { tone: "loading", label: "Draft preview starting…" },
  },
  {
    id: "preview-loading",
    label: "Loading preview",
    view: "Preview frame loading",
    group: "Preview",
    statusText: "Opening preview…",
    control: startingControl("Opening preview…"),
    toolbarStatus: { tone: "loading", label: "Draft preview loading…" },
  },
  {
    id: "running",
    label: "Running app",
    view: "Full Development sections",
    group: "Preview",
    inventory: "full",
    control: { ...stop, title: "Stop draft preview", disabled: false },
    toolbarStatus: { tone: "online", label: "Draft preview online" },
  },
  problem("issue", "Computer unavailable", "computer"),
  problem("repo-missing", "Source repo missing", "repo"),
  problem("folder-missing", "Checkout missing", "folder"),
  problem("slots-full", "Preview limit reached", "slots"),
  problem("error", "Preview crashed", "preview"),
];

function problem(id: string, label: string, issue: ReviewScenario["issue"]): ReviewScenario {
  return { id, label, view: "Issue panel", group: "Problems", issue };
}

export function reviewScenarioById(id: string | null): ReviewScenario | undefined {
  return scenarios.find((scenario) => scenario.id === id);
}

/** Stands for the app itself. */
export const realMode = "real";

export const reviewOptions = [
  { value: realMode, label: "Data · Real data", subtitle: "Current app state" },
  ...scenarios.map(({ group, id, label, view }) => ({
    value: id,
    label: `${group} · ${label}`,
    subtitle: view,
  })),
];
