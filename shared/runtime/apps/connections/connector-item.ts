import { foldLetters } from "../../../fold-letters.ts";
import type { CredentialField } from "../../../types/app-definition.ts";
import type { AppCatalogEntry, AppInstallation } from "../catalog/catalog-entry.ts";

export type ConnectorAction =
  "coming_soon" | "connect" | "connect_another" | "connecting" | "installed" | "retry_connect";

export type ConnectorAccountState =
  "connected" | "disconnect_error" | "disconnecting" | "reconnect" | "reconnect_error";

export interface ConnectorAccount {
  id: string;
  name: string;
  detail: string;
  state: ConnectorAccountState;
  /** Why it does not work. */
  error?: string;
}

/** A connector of the catalogue, with the accounts that the open space has there. */
export class ConnectorItem {
  readonly id: string;
  readonly name: string;
  readonly description: string;
  readonly publisher: string;
  readonly isComingSoon: boolean;
  readonly installed: boolean;
  /** Folded. */
  readonly searchText: string;
  /** Puts what can't be connected yet last. */
  readonly sortText: string;

  constructor(
    private readonly entry: AppCatalogEntry,
    /** The connectors of which an account is being connected. */
    private readonly attempts: { has(connectorId: string): boolean },
  ) {
    this.id = entry.catalogId;
    this.name = entry.title;
    this.description = entry.subtitle ?? "";
    this.publisher = entry.publisher ?? entry.title;
    this.isComingSoon = entry.availability === "coming_soon";
    this.installed = entry.installed;
    const texts = [this.name, this.description, this.publisher, ...this.categories];
    this.searchText = foldLetters(texts.join(" "));
    this.sortText = `${Number(this.isComingSoon)}${this.name}`;
  }

  get iconUrl(): string {
    return this.entry.iconUrl;
  }

  get providerKey(): string | undefined {
    return this.entry.source?.key;
  }

  /** "popular" marks a connector, and is no category. */
  get categories(): readonly string[] {
    return this.entry.definition.categories;
  }

  /** What its button does. */
  get action(): ConnectorAction {
    if (this.attempts.has(this.id)) return "connecting";
    if (this.isComingSoon) return "coming_soon";
    const { installations } = this.entry;
    if (installations.some(({ state, identity }) => state === "failed" && !identity)) {
      return "retry_connect";
    }
    if (!this.installed) return "connect";
    return this.hasRoom ? "connect_another" : "installed";
  }

  get canAddAccount(): boolean {
    return this.entry.definition.setup?.type !== "none" && this.hasRoom;
  }

  /** What a form asks for before an account is connected. */
  get credentialFields(): readonly CredentialField[] {
    const { setup } = this.entry.definition;
    return setup && setup.type !== "none" ? setup.fields : [];
  }

  /** The names of what agents can do with it. */
  get access(): string[] {
    return this.entry.definition.toolNames.map((name) => {
      const words = spaced(name);
      return words.charAt(0).toUpperCase() + words.slice(1);
    });
  }

  /** The oldest comes first. */
  get accounts(): ConnectorAccount[] {
    const installations = this.entry.installations.toSorted(
      (a, b) => a.installedAt - b.installedAt,
    );
    return installations.flatMap((installation) => {
      const { id, identity, error } = installation;
      if (!identity) return [];
      const { displayName = this.name, descriptor = "" } = identity;
      const state = accountState(installation);
      return [{ id, name: displayName, detail: descriptor, state, error: error?.message }];
    });
  }

  private get hasRoom(): boolean {
    const { definition, installations } = this.entry;
    return installations.length < definition.maxInstallations;
  }
}

function accountState({ state, error }: AppInstallation): ConnectorAccountState {
  switch (state) {
    case "reconnect_required":
      return error ? "reconnect_error" : "reconnect";
    case "disconnecting":
      return "disconnecting";
    case "failed":
      return error?.code === "disconnect_failed" ? "disconnect_error" : "reconnect_error";
    default:
      return "connected";
  }
}

/** The words of a name that is written with hyphens or underscores. */
export function spaced(name: string): string {
  return name.replace(/[-_]+/g, " ");
}
