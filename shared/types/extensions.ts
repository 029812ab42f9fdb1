/** What the user is told of an extension. */
export interface ExtensionDescription {
  name: string;
  description?: string;
  iconDataUrl: string | null;
  /** Names of Chrome's extension API. */
  permissions: string[];
  /** Patterns of the addresses that it acts on. */
  hostPermissions: string[];
  requiresHostAcknowledgement: boolean;
}

/** An extension whose files lie on this device. */
export interface ChromeWebStoreBundle extends ExtensionDescription {
  extensionId: string;
  version: string;
  /** Of the package that the store has sent. */
  bundleHash: string;
  bundleDir: string;
}

export interface WantedExtensionBundle {
  extensionId: string;
  /** With both, the files that lie here are taken, if they are that version. */
  expectedVersion?: string | null;
  expectedHash?: string | null;
}
