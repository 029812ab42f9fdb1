import type { AssetRenderCache } from "#shared/runtime/files/previews/asset-render-cache.ts";
import type { PageServices } from "../components/page-services.ts";

const nothingKnown = new Map<string, string>();
const noPicture = { renderUri: null, readyRenderUri: null, status: "idle" };

/** What the agent writes must not have this page ask any host for a picture. */
const withoutPictures = {
  view: () => noPicture,
  faviconView: () => noPicture,
  ensure() {},
  ensureFavicon() {},
} as unknown as AssetRenderCache;

/**
 * Stands in the place of `frontend/src/runtime.ts` in the voice assistant's window: what the rows of a transcript ask
 * of the runtime. The client opens what is pressed.
 */
export const runtime = {
  assetCache: withoutPictures,
  drive: { data: { driveItemIconMap: nothingKnown, driveItemNameMap: nothingKnown } },
  embeds: "none",
  savesFiles: false,

  copyToClipboard: (text: string) =>
    navigator.clipboard.writeText(text).then(
      () => true,
      () => false,
    ),
  panes: {
    navigation: {
      smartOpenUrl: async (url: string) => window.ambient?.action({ type: "openLink", url }),
    },
  },
  thread: { list: { itemOf: () => undefined } },
  agents: { agentById: () => null },
} satisfies PageServices & Record<string, unknown>;
