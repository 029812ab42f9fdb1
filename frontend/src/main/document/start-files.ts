/**
 * Modules that come by `import()`, though every start of its kind needs them before it stands. The
 * document asks for them, and for all that they import, together with the page's own scripts.
 */
export const startModules = {
  signedIn: [
    "platform/sync-engine/page/engine.ts",
    "shared/sync/schema.ts",
    "shared/runtime/ground/db/upload-connector.ts",
    "shared/runtime/workspace/palette/palette-commands.ts",
    "shared/runtime/workspace/tabs/tab-factories.ts",
    "shared/runtime/conversation/thread/thread.ts",
    "frontend/src/main/panes/workspace-views.ts",
  ],
  signedOut: ["frontend/src/main/account-gate/account-gate-page.tsx"],
  desktop: ["shared/runtime/platforms/desktop/desktop-app-runtime.ts"],
  /** Unlike that runtime, they wait for the page's own views. */
  desktopViews: ["frontend/src/overlay/remote-panels.tsx"],
};

/** Modules that a page fetches by itself when it is idle after a signed-in start, by the file that holds them. */
export const laterModules = {
  "late-code": ["shared/runtime/late-code.ts"],
  writing: [
    "frontend/src/editor/message-field.tsx",
    "shared/runtime/conversation/mentions/mention-search.ts",
  ],
  panels: [
    "frontend/src/overlay/inline-overlay-host.tsx",
    "shared/runtime/workspace/palette/palette-list.ts",
  ],
  drive: [
    "frontend/src/drive/drive-dialogs.tsx",
    "frontend/src/files/file-content-lightbox.tsx",
    "frontend/src/tabs/new/new-tab-view.tsx",
    "shared/runtime/files/drive/cache/cache-parts.ts",
    "shared/runtime/files/drive/tree/drive-tree.ts",
    "shared/runtime/files/fs/fs-service.ts",
  ],
};

/** The addresses that a build has given them, as it writes them into the document. */
export interface StartFiles {
  signedIn: string[];
  signedOut: string[];
  desktop: string[];
  databaseWorker: string;
  /** By the code of their language. */
  catalogs: Record<string, string>;
}
