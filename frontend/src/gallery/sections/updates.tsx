/*
 * Shows the status card for updates in six states, from up to date to failed. A table pairs each
 * name with a function that brings a fresh installer into that state. SampleCard applies it,
 * registers the installer in a store of its own and hands this store to the card, so the samples
 * don't influence each other.
 */
import { useState } from "react";
import { AppUpdater } from "#shared/runtime/computers/updates/app-updater.ts";
import { UpdatesStore } from "#shared/runtime/computers/updates/updates-store.ts";
import { UpdatesStatusCard } from "../../main/settings/updates/updates-status-card.tsx";
import { type GallerySection, Sample } from "../section.tsx";

/**
 * Newer than the installed 2.3.1, as an update on offer has to be.
 */
const update = { versionLabel: "2.4.0" };

const samples: [name: string, mark: (installer: AppUpdater) => void][] = [
  ["Up to date", (installer) => installer.markUpToDate()],
  ["Checking", (installer) => installer.markChecking()],
  ["Available", (installer) => installer.markAvailable(update)],
  ["Downloading", (installer) => installer.markDownloading(42.3)],
  ["Downloaded", (installer) => installer.markDownloaded(update)],
  [
    "Error",
    (installer) =>
      installer.markError("Tovane could not check for updates. Try again later.", "HTTP 503"),
  ],
];

function Content() {
  return samples.map(([name, mark]) => (
    <Sample key={name} name={name}>
      <SampleCard mark={mark} />
    </Sample>
  ));
}

function SampleCard({ mark }: { mark(installer: AppUpdater): void }) {
  // The initializer keeps one store for the life of the card, so later renders don't mark the
  // installer again.
  const [updates] = useState(() => {
    const installer = new AppUpdater("full-app");
    mark(installer);
    const store = new UpdatesStore();
    store.registerInstaller(installer);
    store.setInstalledInfo({ installedVersion: "2.3.1" });
    return store;
  });
  return (
    <div style={{ width: 480 }}>
      <UpdatesStatusCard updates={updates} />
    </div>
  );
}

export const section: GallerySection = { title: "Updates", Content };
