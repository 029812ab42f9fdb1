import { t } from "@lingui/core/macro";
import { autorun } from "mobx";
import { PanelContentKey } from "../../../types/overlay.ts";
import type { AppRuntime } from "../../app-runtime.ts";
import { updateInstalledToast, updateReadyToast } from "../../computers/updates/update-toasts.ts";
import type { Disposer } from "../../ground/stores/disposers.ts";
import type { ToastStore } from "../../ground/toasts/toast-store.ts";
import { showUntilClosed } from "./show-until-closed.ts";

/** Everything that release notes may hold, and some of what they may not. */
const sampleNotes = `# Threads open at once
However long a thread is, you are at its end in a moment. Older messages follow as you scroll.

## New
- **Tables** can be sorted, and _copied_ as a whole
- Press \`Ctrl+K\` to find anything
  - also in files
- ~~Three~~ two clicks to a new space, see [the guide](https://docs.tovane.example/spaces)

| Where | Before | Now |
| :-- | --: | --: |
| Start | 2.1 s | 0.8 s |
| Search | 900 ms | 60 ms |

### Still to come
1. [x] Dark theme
2. [ ] Shared folders, on https://tovane.example

\`\`\`ts
const answer = await agent.ask("What changed since Monday, and which of it concerns the release?");
\`\`\`

<button onclick="alert('run')">HTML stays text</button> <img src=x onerror="alert('run')">
`;

/**
 * Shows what is seldom seen, when the developers' menu or a driver sends its event, until the disposer is called.
 */
export function answerPreviewEvents({ toast }: AppRuntime): Disposer {
  const readNotes = () =>
    showUntilClosed({
      contentKey: PanelContentKey.WhatsNew,
      contentProps: { title: t`What's new`, body: sampleNotes },
      maxWidth: 540,
    });
  const previews = {
    "dev-trigger-error": () =>
      autorun(() => {
        throw new Error("A developer has asked for this error");
      }),
    "dev-mock-update-toast": () => toast.custom(updateReadyToast({ readNotes, relaunch() {} })),
    "dev-mock-post-update-toast": () =>
      toast.custom(updateInstalledToast(sampleNotes, { readNotes })),
  };
  const listening = new AbortController();
  for (const [event, show] of Object.entries(previews)) {
    window.addEventListener(event, show, { signal: listening.signal });
  }
  return () => listening.abort();
}

export function showTestToast(toast: ToastStore, variant: "actions" | "undo" | "error"): string {
  if (variant === "undo") return toast.undo(t`Item deleted`, () => toast.success(t`Restored`));
  if (variant === "error") {
    return toast.error(
      t`Failed to connect: ECONNREFUSED while reaching the sandbox daemon. Check that the computer is awake and try again.`,
    );
  }
  const open = () => toast.success(t`Opened preview`);
  return toast.custom({
    title: t`Deploy finished`,
    message: t`Your app preview is live.`,
    description: "tovane-demo-app · main",
    duration: 0,
    actions: [
      { id: "open", label: t`Open`, primary: true, onClick: open },
      { id: "dismiss", label: t`Dismiss` },
    ],
  });
}
