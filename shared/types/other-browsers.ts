/** A browser of the user's own, whose extension is to be paired with a computer. */
export interface ExtensionPairing {
  token: string;
  /** Of the service, which has the page for it. */
  serverUrl: string;
  spaceName?: string;
  /** A browser that was detected; any other text stands for the system's default browser. */
  browserName?: string;
}

export type ExtensionPairingResult =
  { success: true; mode: "open-external"; browser: string } | { success: false; error: string };

/** As another browser has kept it. */
export interface ImportedCookie {
  url?: string;
  domain?: string;
  name?: string;
  value?: string;
  path?: string;
  secure?: boolean;
  httpOnly?: boolean;
  sameSite?: "unspecified" | "no_restriction" | "lax" | "strict";
  /** In seconds since 1970. */
  expirationDate?: number;
}

export interface CookieImportResult {
  imported: number;
  skipped: number;
}

export interface BrowserImportBridge {
  /** What an import would do. Values are not needed. */
  scanCookies(partition: string, cookies: ImportedCookie[]): Promise<CookieImportResult>;
  /** An empty partition is that of the program's own pages. */
  importCookies(partition: string, cookies: ImportedCookie[]): Promise<CookieImportResult>;
}
