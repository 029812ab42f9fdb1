// @vitest-environment happy-dom
import { act, type ReactNode } from "react";
import { createRoot } from "react-dom/client";
import { afterEach, expect, test, vi } from "vitest";
import { testRuntime } from "#shared/runtime/testing.ts";
import { DEFAULT_AGENT_AVATAR } from "#shared/types/avatar.ts";
import { Avatar } from "../avatar/avatar.tsx";
import { PageServicesContext } from "../page-services.ts";
import { AppIcon } from "./app-icon.tsx";
import { Favicon } from "./favicon.tsx";

/**
 * Nothing has to be fetched for this to fail: the test sends the error event itself.
 */
const broken = "https://a.test/broken.png";

// Takes back the global that each drawing sets.
afterEach(() => vi.unstubAllGlobals());

const runtime = testRuntime();
// Hands the remote address back unchanged, so the source of the image can be compared with the
// address that went in.
runtime.cacheRemoteAsset = async (_id, url) => ({ uri: url, contentType: null });

/**
 * The drive knows a name and a picture for "notes", which is how the case with only an app id
 * comes to the letter "N".
 */
const services = {
  assetCache: runtime.assetCache,
  drive: {
    data: {
      driveItemIconMap: new Map([["notes", broken]]),
      driveItemNameMap: new Map([["notes", "Notes"]]),
    },
  },
};

/** What is drawn, first and once its image has failed. */
async function draw(picture: ReactNode) {
  // React expects this flag where act is used and warns without it.
  vi.stubGlobal("IS_REACT_ACT_ENVIRONMENT", true);
  const container = document.createElement("div");
  const root = createRoot(container);
  await act(async () =>
    root.render(<PageServicesContext value={services}>{picture}</PageServicesContext>),
  );
  // The image is taken before the failure, since the fallback may replace it. Without an image the
  // source stays undefined and no event is sent.
  const image = container.querySelector("img");
  const src = image?.getAttribute("src");
  await act(async () => image?.dispatchEvent(new Event("error")));
  // A face has no text to compare, so it is recognised by its attribute. This must be read before
  // the unmount empties the container.
  const hasFace = container.querySelector("[data-eyes]") !== null;
  const shown = hasFace ? "face" : container.textContent;
  await act(async () => root.unmount());
  return { src, shown };
}

// A row without a source expects that no image is drawn at first. In the last row the face wins
// over the picture, so the broken address is never tried.
test.each([
  {
    what: "an app's broken picture",
    picture: <AppIcon appName="Notes" iconUrl={broken} />,
    src: broken,
    shown: "N",
  },
  {
    what: "an app that the drive knows",
    picture: <AppIcon appId="notes" />,
    src: broken,
    shown: "N",
  },
  { what: "an app without a picture", picture: <AppIcon appName="Notes" />, shown: "N" },
  { what: "an app that may have none", picture: <AppIcon fallback="none" />, shown: "" },
  { what: "an app with a stand-in", picture: <AppIcon fallbackNode={<b>x</b>} />, shown: "x" },
  {
    what: "a site",
    picture: <Favicon url="https://a.test/b" />,
    src: "https://a.test/favicon.ico",
    shown: "",
  },
  {
    what: "a person's broken picture",
    picture: <Avatar name="ada" avatarUrl={broken} />,
    src: broken,
    shown: "A",
  },
  { what: "a person without a picture", picture: <Avatar name="ada" />, shown: "face" },
  {
    what: "an agent with a face and a picture",
    picture: <Avatar name="ada" avatarUrl={broken} avatarConfig={DEFAULT_AGENT_AVATAR} />,
    shown: "face",
  },
])("has something to show for $what", async ({ picture, src, shown }) => {
  // This comparison treats a missing key like an undefined one, which lets rows leave out the
  // source.
  expect(await draw(picture)).toEqual({ src, shown });
});
