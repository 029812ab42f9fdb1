import { compareShallow } from "mobx";
import type { SqlRow } from "../../../sync/engine.ts";
import {
  type AppDefinition,
  readAppDefinition,
  readStored,
} from "../../../types/app-definition.ts";
import type { AppRuntime } from "../../app-runtime.ts";

export type AppInstallationState =
  "installing" | "installed" | "reconnect_required" | "disconnecting" | "failed";

/** A drive item that an app of the catalogue has in the open space; of a connector, each account is one. */
export interface AppInstallRow extends SqlRow {
  id: string;
  name: string;
  app_id: string;
  app_managed: number;
  credential_id: string | null;
  app_installation_state: AppInstallationState;
  app_installation_identity: string | null;
  app_installation_error: string | null;
  created_at: number;
}

export interface AppInstallation {
  id: string;
  name: string;
  credentialId: string | null;
  state: AppInstallationState;
  /** As whom the app acts. */
  identity: {
    externalSubjectKey?: string;
    externalScopeKey?: string;
    displayName?: string;
    descriptor?: string;
  } | null;
  error: { code?: string; message?: string; retryable?: boolean } | null;
  installedAt: number;
}

/** An app of the catalogue, with what the open space has of it. */
export interface AppCatalogEntry {
  catalogId: string;
  slug: string;
  title: string;
  subtitle: string | null;
  description: string | null;
  version: string | null;
  publisher: string | null;
  accentColor: string | null;
  /** "coming_soon" for one that can't be installed yet. */
  availability: string | null;
  installCount: number;
  iconUrl: string;
  /** Of the type "system" for a connector, whose provider `key` names. */
  source: { type?: string; key?: string } | null;
  /** Connectors bring accounts, and are no part of the list of apps. */
  isConnector: boolean;
  definition: AppDefinition;
  isListedInStore: boolean;
  /** Whether the open space has published it. */
  isOwned: boolean;
  installed: boolean;
  installDriveItemId: string | null;
  installations: readonly AppInstallation[];
  canOpen: boolean;
  /** It is being installed or uninstalled. */
  busy: boolean;
  createdAt: number | null;
  publishedAt: number | null;
}

interface SpaceState {
  isOwned: boolean;
  busy: boolean;
  installs: readonly AppInstallRow[];
}

/** Makes the entries, and keeps each as the same object until something in it changes. */
export class CatalogEntries {
  private readonly known = new WeakMap<SqlRow, { state: SpaceState; entry: AppCatalogEntry }>();

  constructor(private readonly runtime: AppRuntime) {}

  entryOf(row: SqlRow, state: SpaceState): AppCatalogEntry {
    const known = this.known.get(row);
    if (known && isSame(known.state, state)) return known.entry;
    const entry = this.build(row, state);
    this.known.set(row, { state, entry });
    return entry;
  }

  private build(row: SqlRow, { isOwned, busy, installs }: SpaceState): AppCatalogEntry {
    const catalogId = String(row.id);
    const slug = String(row.slug ?? "");
    const source = readStored(row.source) as AppCatalogEntry["source"];
    const definition = readAppDefinition(row.definition);
    const installed = installs.find(countsAsInstalled);
    return {
      catalogId,
      slug,
      title: textIn(row, "title") ?? slug,
      subtitle: textIn(row, "subtitle"),
      description: textIn(row, "description"),
      version: textIn(row, "version"),
      publisher: textIn(row, "publisher"),
      accentColor: textIn(row, "accent_color"),
      availability: textIn(row, "availability"),
      installCount: Number(row.install_count ?? 0),
      iconUrl: textIn(row, "icon_url") ?? `${this.runtime.api.baseUrl}/app-icons/${catalogId}`,
      source,
      isConnector: source?.type === "system",
      definition,
      isListedInStore: row.is_listed_in_store === 1,
      isOwned,
      installed: installed !== undefined,
      installDriveItemId: installed?.id ?? null,
      installations: installs.map(toInstallation),
      canOpen: definition.launch !== null,
      busy,
      createdAt: row.created_at as number | null,
      publishedAt: row.published_at as number | null,
    };
  }
}

/** Most entries have no installations, and share one empty list of them. */
function isSame(a: SpaceState, b: SpaceState): boolean {
  const isAlike = a.isOwned === b.isOwned && a.busy === b.busy;
  return isAlike && (a.installs === b.installs || compareShallow(a.installs, b.installs));
}

/** An account that failed later, as when its password changed, is still there. */
function countsAsInstalled(row: AppInstallRow): boolean {
  const { app_installation_state: state, credential_id, app_installation_identity } = row;
  if (state === "installing") return false;
  return state !== "failed" || Boolean(credential_id || readStored(app_installation_identity));
}

function toInstallation(row: AppInstallRow): AppInstallation {
  return {
    id: row.id,
    name: row.name,
    credentialId: row.credential_id,
    state: row.app_installation_state,
    identity: readStored(row.app_installation_identity),
    error: readStored(row.app_installation_error),
    installedAt: row.created_at,
  };
}

function textIn(row: SqlRow, column: string): string | null {
  return (row[column] as string | null) || null;
}
