/*
 * Describes the shield and site information popovers in their gallery states. Each state starts
 * from a shared base object and overrides only what sets it apart, so a change to a base reaches
 * the states that spread it.
 */
import type { SiteCertificate } from "#shared/types/browser-engine.ts";
import { PanelContentKey } from "#shared/types/overlay.ts";
import type { AdblockShield } from "../../overlay/browser/adblock-shield.tsx";
import type { SiteInfo } from "../../overlay/browser/site-info.tsx";
import { panelSample } from "./panel-sample.ts";

/**
 * The fingerprint is 32 made-up bytes: adding 16 keeps each at two hex digits, from 16, "10", to
 * 31 * 7 + 16 = 233, "e9".
 */
const certificate: SiteCertificate = {
  isValid: true,
  subjectName: "trains.test",
  subject: { organizations: ["Trains of the Hills"], organizationUnits: [] },
  issuerName: "Trust of Test",
  issuer: { organizations: ["Trust & Daughters", "The Bank"] },
  validStart: 1_750_000_000,
  validExpiry: 1_790_000_000,
  fingerprint: Array.from({ length: 32 }, (_, at) => (at * 7 + 16).toString(16)).join(":"),
};

/**
 * Keeps literal types through "as const", since "known" or "ask" would otherwise widen to string.
 * The count of 3 is the sum of the domains, 2 + 1.
 */
const site = {
  state: "known",
  url: "https://trains.test/",
  origin: "https://trains.test",
  isSecure: true,
  certificate,
  cookieCount: 3,
  cookieDomains: { "trains.test": 2, ".test": 1 },
  permissions: { camera: "ask", microphone: "allow", geolocation: "deny", pointerLock: "ask" },
} as const;

const longName = "a-station-whose-name-is-longer-than-its-platform.and-its-trains.test";

const shield = {
  hostname: "trains.test",
  subtitle: "12 trackers & ads blocked",
  count: 12,
  on: true,
  hasSite: true,
  accent: "var(--blue)",
};

/**
 * A spread is shallow, so "long names" spreads certificate again to keep its issuer and dates. The
 * asked and unknown states carry no site facts at all.
 */
export const sitePanels = {
  [PanelContentKey.AdblockShield]: panelSample<typeof AdblockShield>(
    { kind: "popover", align: "end" },
    {
      up: shield,
      down: { ...shield, subtitle: "Shields are down for this site", on: false },
      "incognito, long name": { ...shield, hostname: longName, accent: "var(--purple)" },
      "no site": { ...shield, hasSite: false },
    },
  ),
  [PanelContentKey.SiteInfo]: panelSample<typeof SiteInfo>(
    { kind: "popover" },
    {
      secure: site,
      "not secure": {
        ...site,
        isSecure: false,
        certificate: null,
        cookieCount: 0,
        cookieDomains: {},
      },
      "long names": {
        ...site,
        isSecure: false,
        certificate: {
          ...certificate,
          isValid: false,
          subjectName: longName,
          subject: { organizations: [longName], organizationUnits: [longName, longName] },
        },
        cookieCount: 1,
        cookieDomains: { [longName]: 1 },
      },
      asked: { state: "asked" },
      unknown: { state: "unknown" },
    },
  ),
};
