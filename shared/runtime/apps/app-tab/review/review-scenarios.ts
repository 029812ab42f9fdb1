/*
 * Lists the states in which an app's tab can be shown with a sample, and looks them up. A scenario
 * is plain data: an id to choose it by, texts for the list of choices, and optional facts that are
 * handed to the sample app. AppReviewMock finds a scenario by its id, while reviewOptions offers
 * them all after the real app. The helpers below the list are function declarations, which is why
 * the list can call them while the module loads.
 */
import { t } from "@lingui/core/macro";
import type { PreviewIntentControl, PreviewToolbarStatus } from "../preview-phase.ts";

// Only who develops this program reads the texts of the samples, so they have no translations.

/** A state in which the tab of an app can be looked at without such an app. */
export interface ReviewScenario {
  /**
   * Also kept in the tab's config as mockMode, so after a rename a saved tab falls back to the app
   * itself. It must be unique and must not be "real", or setMode would put up a sample when asked
   * for the app.
   */
  id: string;
  label: string;
  /** The part of the tab that shows the state. */
  view: string;
  /**
   * Goes before the label in the choices, as in "Preview · Running app".
   */
  group: "Data" | "Preview" | "Problems" | "Draft" | "Production" | "Domains";
  /** What the app is made of; else it has a page and nothing more. */
  inventory?: "full" | "processes";
  /**
   * Not the same as the id: the scenario "error" has the issue "preview", and "slots-full" has
   * "slots".
   */
  issue?: "computer" | "repo" | "folder" | "slots" | "preview";
  /** How far the last commit has come on its way to the app's users. */
  commit?: "saved" | "published" | "released";
  /**
   * Independent of commit: with "released" and edits, users have the last commit while newer work
   * is still unsaved.
   */
  hasEdits?: boolean;
  domain?:
    | "needs-public"
    | "needs-release"
    | "empty"
    | "pending-dns"
    | "pending-certificate"
    | "active"
    | "error"
    | "checking";
  /** While something is awaited. */
  statusText?: string;
  control?: PreviewIntentControl;
  toolbarStatus?: PreviewToolbarStatus;
}

/**
 * Holds what the start controls share; title and disabled are added where it is spread.
 */
const start = { action: "start", label: "Start" } as const;
const stop = { action: "stop", label: "Stop" } as const;

/**
 * Keeps the start button in place but disabled, with a title that tells what is awaited.
 */
function startingControl(title: string): PreviewIntentControl {
  return { ...start, title, disabled: true };
}

/**
 * The choices appear in this order.
 */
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
  draft("saving", "Saving draft", { commit: "released", hasEdits: true }),
  draft("publishing", "Publishing", { commit: "published" }),
  draft("dirty", "Unsaved changes", { commit: "released", hasEdits: true }),
  draft("ready", "Ready to publish", { commit: "saved" }),
  draft("draft-error", "Save failed", { commit: "released", hasEdits: true }),
  draft("publish-error", "Publish failed", { commit: "published" }),
  {
    id: "production",
    label: "Published app",
    view: "All Production sections",
    group: "Production",
    inventory: "full",
    commit: "released",
  },
  domain("needs-public", "Needs public", "make public first"),
  domain("needs-release", "Needs release", "release UI first"),
  domain("empty", "Empty domain", "add hostname"),
  domain("pending-dns", "Pending DNS", "DNS instructions"),
  domain("pending-certificate", "Pending certificate", "waiting for HTTPS"),
  domain("active", "Active domain", "live HTTPS"),
  domain("error", "Domain error", "verification failed"),
  domain("checking", "Checking domain", "check in progress"),
];

/**
 * The samples saving, dirty and draft-error carry the same facts and differ in id and label alone,
 * so check what reads these ids before changing one. As state is spread last, it could also
 * replace the view or group.
 */
function draft(id: string, label: string, state: Partial<ReviewScenario>): ReviewScenario {
  return { id, label, view: "Draft toolbar", group: "Draft", ...state };
}

function domain(
  domain: NonNullable<ReviewScenario["domain"]>,
  label: string,
  view: string,
): ReviewScenario {
  // For "needs-release" the commit stays at "saved", since a released one would contradict the
  // state. The id gets a prefix: "error" becomes "domain-error", which keeps it apart from the
  // crashed preview's "error".
  return {
    id: `domain-${domain}`,
    label,
    view: `Domains · ${view}`,
    group: "Domains",
    inventory: "full",
    commit: domain === "needs-release" ? "saved" : "released",
    domain,
  };
}

function problem(id: string, label: string, issue: ReviewScenario["issue"]): ReviewScenario {
  return { id, label, view: "Issue panel", group: "Problems", issue };
}

/**
 * Gives undefined for null, for an unknown id and for realMode; setMode tells the last two apart
 * itself.
 */
export function reviewScenarioById(id: string | null): ReviewScenario | undefined {
  return scenarios.find((scenario) => scenario.id === id);
}

/** Stands for the app itself. */
export const realMode = "real";

/**
 * A function rather than a constant, so that the two translated texts follow the language active
 * at the call.
 */
export const reviewOptions = () => [
  { value: realMode, label: t`Real data`, subtitle: t`Current app state` },
  ...scenarios.map(({ group, id, label, view }) => ({
    value: id,
    label: `${group} · ${label}`,
    subtitle: view,
  })),
];
