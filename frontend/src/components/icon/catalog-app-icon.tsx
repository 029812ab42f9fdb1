import type { AppCatalogEntry } from "#shared/runtime/apps/catalog/catalog-entry.ts";
import { AppIcon } from "./app-icon.tsx";

/** Once it is installed, its letter has the same colour here as in the drive. */
export function CatalogAppIcon({ app, size }: { app: AppCatalogEntry; size: number }) {
  const { catalogId, iconUrl, installDriveItemId, slug } = app;
  return (
    <AppIcon iconUrl={iconUrl} appId={installDriveItemId ?? catalogId} appName={slug} size={size} />
  );
}
