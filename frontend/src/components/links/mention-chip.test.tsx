// @vitest-environment happy-dom

import { createRoot } from "react-dom/client";
import { expect, onTestFinished, test, vi } from "vitest";
import { WEB_ORIGIN } from "#shared/build-settings/public-addresses.ts";
import { deepLinkUrl } from "#shared/url/build-deep-link.ts";
import { runtime } from "../../runtime.ts";
import { PageServicesContext } from "../page-services.ts";
import { ResourceChip } from "./resource-chip.tsx";

test("500 chips of one app compute its colour once, and all take it", async () => {
  // One opaque pixel of 200, 0, 0 is all that an icon yields, so the selector below can find the
  // accent in the inline style.
  const getImageData = vi.fn(() => ({ data: [200, 0, 0, 255] }));
  vi.stubGlobal(
    "OffscreenCanvas",
    class {
      getContext = () => ({ drawImage() {}, getImageData });
    },
  );
  vi.stubGlobal(
    "Image",
    class {
      /**
       * The `src` setter puts the call off to a microtask, so a handler assigned just after `src`
       * still runs.
       */
      onload = () => {};
      set src(_url: string) {
        queueMicrotask(() => this.onload());
      }
    },
  );
  // The map holds an icon for the one app that all the chips link to.
  const icons = vi
    .spyOn(runtime.drive.data, "driveItemIconMap", "get")
    .mockReturnValue(new Map([["planner", "data:image/png;base64,planner"]]));
  const body = document.createElement("div");
  const root = createRoot(body);
  onTestFinished(() => {
    root.unmount();
    icons.mockRestore();
    vi.unstubAllGlobals();
  });

  root.render(
    <PageServicesContext value={runtime}>
      {Array.from({ length: 500 }, (_, index) => `Chip ${index}`).map((label) => (
        <ResourceChip key={label} href={deepLinkUrl.app(WEB_ORIGIN, "planner")}>
          {label}
        </ResourceChip>
      ))}
    </PageServicesContext>,
  );
  // The colour arrives after the first render, so this waits until all 500 anchors carry it.
  await vi.waitFor(
    () => expect(body.querySelectorAll('a[style*="200, 0, 0"]')).toHaveLength(500),
    20_000,
  );
  // Counted only now, so that a second reading by any of the chips would show.
  expect(getImageData).toHaveBeenCalledOnce();
}, 30_000);
