export interface IssueAction {
  label: string;
  variant?: "primary" | "secondary";
  disabled?: boolean;
  /** Shown in place of the label while the action runs. */
  loading?: string | false;
  handler(): void;
}

/** Another app whose preview runs on the same computer. */
export interface RunningApp {
  appId: string;
  componentId: string;
  appName: string;
  startedAt: number;
}

export interface SimpleIssue {
  kind: "simple";
  title: string;
  description: string;
  /** Another computer would help. */
  showComputerPicker: boolean;
  severity?: "warning" | "failure";
  /** Nothing says what the app is made of, so it can't be tried at all. */
  isAboutConfig?: boolean;
  actions: readonly IssueAction[];
}

/** Why an app can't be tried now, and what helps. The app shows one at a time. */
export type PreviewIssue =
  | SimpleIssue
  | {
      kind: "slots-full";
      title: string;
      description: string;
      maxSlots: number;
      runningApps: readonly RunningApp[];
      onRetry(): void;
    };

/** Something went wrong that nobody has chosen. */
export function previewFailure(
  title: string,
  description: string,
  actions: readonly IssueAction[] = [],
): SimpleIssue {
  return {
    kind: "simple",
    title,
    description,
    showComputerPicker: false,
    severity: "failure",
    actions,
  };
}

export function isFailureIssue(issue: PreviewIssue): boolean {
  return issue.kind !== "simple" || issue.severity !== "warning";
}
