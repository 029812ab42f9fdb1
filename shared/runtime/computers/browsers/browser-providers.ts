import { ownValue } from "../../../json.ts";

/** What can be done with the browsers of one provider. */
export interface BrowserProvider {
  /** Empty for an unknown provider. */
  label: string;
  /** It is the user's own, and is driven through its extension. */
  canConnect: boolean;
  canCreateSession: boolean;
  canDisconnect: boolean;
  canEndSession: boolean;
  canDeleteProfile: boolean;
  /** Its sessions can be looked at in this program's own browser. */
  canOpen: boolean;
}

export const builtInBrowser = "tovane";
export const cloudBrowser = "kernel";

const unknownProvider: BrowserProvider = {
  label: "",
  canConnect: false,
  canCreateSession: false,
  canDisconnect: false,
  canEndSession: false,
  canDeleteProfile: false,
  canOpen: false,
};

const ownBrowser: BrowserProvider = {
  ...unknownProvider,
  canConnect: true,
  canCreateSession: true,
  canDisconnect: true,
  canEndSession: true,
};

const providers: Record<string, BrowserProvider> = {
  [builtInBrowser]: { ...unknownProvider, label: "Tovane", canOpen: true },
  [cloudBrowser]: {
    ...unknownProvider,
    label: "Kernel",
    canCreateSession: true,
    canEndSession: true,
    canDeleteProfile: true,
    canOpen: true,
  },
  chrome: { ...ownBrowser, label: "Chrome" },
  brave: { ...ownBrowser, label: "Brave" },
};

export function browserProvider(name: string): BrowserProvider {
  return ownValue(providers, name) ?? unknownProvider;
}
