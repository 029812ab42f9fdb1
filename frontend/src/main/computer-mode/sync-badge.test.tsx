// @vitest-environment happy-dom
import { runInAction } from "mobx";
import { act } from "react";
import { createRoot } from "react-dom/client";
import { expect, onTestFinished, test, vi } from "vitest";
import { createInlineOverlayBridge } from "#shared/runtime/ground/overlay/inline-overlay-bridge.ts";
import { installMemoryBridge } from "#shared/runtime/platforms/bridge/memory-bridge.ts";
import type { PanelSpec } from "#shared/types/overlay.ts";
import { runtime } from "../../runtime.ts";
import { SyncBadge } from "./sync-badge.tsx";

// Drives the badge across its threshold and then reads what it hands to the overlay panel, without
// rendering the panel itself.
test("from fifty on, the changes that wait are counted, and listed by kind with the most first", () => {
  // React expects this flag where act is used, and warns without it.
  vi.stubGlobal("IS_REACT_ACT_ENVIRONMENT", true);
  const { shell, host } = createInlineOverlayBridge();
  installMemoryBridge({ overlay: shell });
  // Opening and later patches are merged into this one object, so the last expectation sees the
  // newest props, including items that arrive after the panel has opened.
  const panel = {} as PanelSpec;
  host.onOpenPanel((spec) => Object.assign(panel, spec));
  host.onUpdatePanel((patch) => Object.assign(panel, patch));
  // The host side must answer a close request with the event, as nothing else here plays the
  // panel's part.
  host.onClosePanel(({ panelId }) =>
    host.emit({ type: "panel:close", panelId, reason: "request" }),
  );
  const { syncStatus } = runtime;
  // "threads" occurs twice and so must come first with 2. The other three tie at 1 and are
  // expected in the order in which they first appear.
  const tables = ["spaces", "threads", "messages", "threads", "browser_tabs"];
  vi.spyOn(syncStatus, "fetchPendingChanges").mockImplementation(async () =>
    runInAction(() => {
      syncStatus.pendingChanges = tables.map((table, id) => ({ table, op: "PUT", id: `${id}` }));
    }),
  );
  const place = document.body.appendChild(document.createElement("div"));
  const root = createRoot(place);
  // Unmounting comes first, so that the resets after it do not redraw a mounted badge.
  onTestFinished(() => {
    act(() => root.unmount());
    place.remove();
    syncStatus.prepareForSessionTransition();
    vi.restoreAllMocks();
    vi.unstubAllGlobals();
  });
  const countUploads = (count: number) =>
    act(() =>
      runInAction(() => {
        syncStatus.pendingUploadCount = count;
      }),
    );

  // One below the threshold: the badge renders its icon, which is no button. The next count, 50,
  // is the first that gives one.
  countUploads(49);
  act(() => root.render(<SyncBadge />));
  expect(place.querySelector("button")).toBeNull();
  countUploads(50);
  expect(place.textContent).toBe("50");
  act(() => place.querySelector("button")?.click());
  expect(panel.contentProps).toEqual({
    items: [
      { label: "Threads", count: 2 },
      { label: "Spaces", count: 1 },
      { label: "Messages", count: 1 },
      { label: "Browser Tabs", count: 1 },
    ],
  });
});
