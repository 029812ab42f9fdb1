// @vitest-environment happy-dom
import { flushSync } from "react-dom";
import { createRoot } from "react-dom/client";
import { expect, test } from "vitest";
import { ZoomablePreview } from "./zoomable-preview.tsx";

test("a double click zooms into a picture, but not into a film, which it shows in full screen", () => {
  const container = document.body.appendChild(document.createElement("div"));
  const root = createRoot(container);
  // The element's name is also the reset key, so the film starts unzoomed after the picture was
  // doubled.
  const scaleAfterClick = (name: "img" | "video") => {
    const Medium = name;
    flushSync(() =>
      root.render(
        <ZoomablePreview resetKey={name}>
          <Medium />
        </ZoomablePreview>,
      ),
    );
    const medium = container.querySelector(name);
    // Without flushSync the new transform might not be in the DOM when the next line reads it. The
    // medium's parent is the element that carries the transform.
    flushSync(() => medium?.dispatchEvent(new MouseEvent("dblclick", { bubbles: true })));
    return medium?.parentElement?.style.transform.match(/scale\(\d\)/)?.[0];
  };
  expect([scaleAfterClick("img"), scaleAfterClick("video")]).toEqual(["scale(2)", "scale(1)"]);
});
