/**
 * Modules that come by `import()`, though every start of its kind needs them before it stands. The
 * document asks for them, and for all that they import, together with the page's own scripts.
 */
export const startModules = {
  signedIn: [
    "platform/sync-engine/page/engine.ts",
    "shared/sync/schema.ts",
    "shared/runtime/workspace/palette/palette-commands.ts",
    "shared/runtime/workspace/tabs/tab-factories.ts",
    "shared/runtime/conversation/thread/thread.ts",
    "shared/runtime/conversation/thread/send/send-pipeline.ts",
    "frontend/src/main/panes/workspace-views.ts",
  ],
  signedOut: ["frontend/src/main/account-gate/account-gate-page.tsx"],
  desktop: ["shared/runtime/platforms/desktop/desktop-app-runtime.ts"],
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
