import { X509Certificate } from "node:crypto";
import type { WebContents } from "#platform/desktop/contract.ts";
import type { SiteCertificate } from "#shared/types/browser-engine.ts";
import type { NetworkLog } from "./network-log.ts";
import { protocolOf } from "./protocol.ts";

/** From the form in which sites send it, in Base64. */
function readCertificate(encoded: string): Omit<SiteCertificate, "isValid"> {
  const certificate = new X509Certificate(Buffer.from(encoded, "base64"));
  const [subject, issuer] = [certificate.subject, certificate.issuer].map(readName);
  const secondsOf = (date: string) => Date.parse(date) / 1000;
  return {
    subjectName: subject?.get("CN")?.[0] ?? "",
    subject: {
      organizations: subject?.get("O") ?? [],
      organizationUnits: subject?.get("OU") ?? [],
    },
    issuerName: issuer?.get("CN")?.[0] ?? issuer?.get("O")?.[0] ?? "",
    issuer: { organizations: issuer?.get("O") ?? [] },
    validStart: secondsOf(certificate.validFrom),
    validExpiry: secondsOf(certificate.validTo),
    fingerprint: certificate.fingerprint256,
  };
}

/** Each line is a part of the name, such as "CN=example.com". */
function readName(name = ""): Map<string, string[]> {
  const parts = new Map<string, string[]>();
  for (const line of name.split("\n")) {
    const [, key = "", value = ""] = /^(\w+)=(.*)$/.exec(line) ?? [];
    parts.set(key, [...(parts.get(key) ?? []), value]);
  }
  return parts;
}

interface Received {
  response: { url: string; securityState: string };
}

/**
 * The certificate of the site in a tab. Chromium tells it only of what has come while it was watching, from before the
 * request on. It watches between the pages, and not while one loads all that belongs to it.
 */
export class TabCertificate {
  private current: Omit<SiteCertificate, "isValid"> | null = null;
  private origin = "";
  /** Sites that were opened although nobody vouches for them. */
  private readonly distrusted = new Set<string>();

  /** Whoever records requests watches too, and through all loads. */
  constructor(private readonly network: NetworkLog) {}

  follow(page: WebContents) {
    page.debugger.on((method, params) => {
      if (method === "Network.responseReceived") this.noteTrust(params as Received);
    });
    page.on("did-navigate", async (url) => {
      const { origin } = new URL(url);
      if (origin !== this.origin) this.current = null;
      this.origin = origin;
      await this.read(page);
      if (page.isLoading() && !this.network.isOn) await this.tell(page, "Network.disable");
    });
    page.on("did-stop-loading", () => void this.watch(page));
  }

  /** Whether what passes between the page and its site is safe from others. */
  isSecure(page: WebContents): boolean {
    const { origin } = this;
    return origin.startsWith("https:") && !page.isErrorPage() && !this.distrusted.has(origin);
  }

  /** Resolves when a page may come. */
  async watch(page: WebContents) {
    await this.tell(page, "Network.enable", this.network.limits);
  }

  /** Null for a site without one. */
  async read(page: WebContents): Promise<SiteCertificate | null> {
    if (!this.current) await this.ask(page);
    // What the page tells of its trust may come after the certificate.
    return this.current && { ...this.current, isValid: !this.distrusted.has(this.origin) };
  }

  private async ask(page: WebContents) {
    const { origin } = this;
    if (!origin.startsWith("https:")) return;
    const answer = await this.tell(page, "Network.getCertificate", { origin });
    const [encoded] = (answer as { tableNames?: string[] } | null)?.tableNames ?? [];
    if (encoded && origin === this.origin) this.current = readCertificate(encoded);
  }

  private noteTrust({ response: { url, securityState } }: Received) {
    if (!url.startsWith("https:")) return;
    const { origin } = new URL(url);
    if (securityState === "insecure") this.distrusted.add(origin);
    // Of some answers, such as icons, nothing is known.
    else if (securityState === "secure") this.distrusted.delete(origin);
  }

  /** A page that is gone, or leaves, answers nothing. */
  private async tell(page: WebContents, method: string, params?: object): Promise<unknown> {
    if (page.isDestroyed()) return null;
    return protocolOf(page)
      .send(method, params)
      .catch(() => null);
  }
}
