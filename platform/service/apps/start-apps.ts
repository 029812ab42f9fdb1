import type { ChatRows } from "../conversation/rows/chat-rows.ts";
import type { ServiceParts } from "../parts.ts";
import { PreviewRunner } from "./preview-runner.ts";
import { LeftReleases } from "./releases/left-releases.ts";
import { ProcessFailures } from "./releases/process-failures.ts";

/** Lets the apps of all spaces run, and hears what computers tell of them. The answer ends that. */
export function startApps(parts: ServiceParts, chatRows: ChatRows): () => void {
  const { appConfigs, appRepositories, appRuns, connectedComputers, openPages } = parts;
  const { publishedApps, releasedApps, releases } = parts;
  const previewRunner = new PreviewRunner(parts);
  const failures = new ProcessFailures(parts, chatRows);
  let isClosed = false;
  previewRunner.start();
  appRepositories.start();
  appRuns.start((runs) => failures.noteCutOff(runs));
  openPages.start();
  publishedApps.start();
  releasedApps.start(failures);
  releases.start();
  new LeftReleases(parts).start();
  connectedComputers.onConnect((line) => {
    line.onApp((event) => {
      switch (event.type) {
        case "app.state":
          return previewRunner.noteState(line, event);
        case "app.built":
          return openPages.noteBuild(event.componentId, event.build);
        case "app.config-changed":
          return void appConfigs.read(event.appId).catch((error: Error) => {
            if (!isClosed) console.error("The configuration of an app can't be read:", error);
          });
        case "app.files-changed":
          return appRepositories.note(event.appId);
        case "app.run":
          return appRuns.note(line, event.run);
      }
    });
  });
  return () => {
    isClosed = true;
    previewRunner.close();
    appRepositories.close();
    openPages.close();
    releases.close();
    releasedApps.close();
  };
}
