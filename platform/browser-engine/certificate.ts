import { X509Certificate } from "node:crypto";
import type { WebContents } from "#platform/desktop/contract.ts";
import type { SiteCertificate } from "#shared/types/browser-engine.ts";
import { protocolOf } from "./protocol.ts";

/** From the form in which sites send it, in Base64. */
export function readCertificate(encoded: string): SiteCertificate {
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

/** That of the site in a tab. Chromium tells it only of what has come while it was watching. */
export class TabCertificate {
  current: SiteCertificate | null = null;
  private origin = "";

  follow(page: WebContents) {
    page.on("did-start-navigation", ({ isMainFrame, isSameDocument }) => {
      if (isMainFrame && !isSameDocument) void this.watch(page);
    });
    page.on("did-navigate", (url) => void this.read(page, url));
  }

  /** Resolves when the next document can come. */
  async watch(page: WebContents) {
    const nothing = { maxTotalBufferSize: 0, maxResourceBufferSize: 0 };
    await protocolOf(page)
      .send("Network.enable", nothing)
      .catch(() => {});
  }

  private async read(page: WebContents, url: string) {
    const { origin } = new URL(url);
    if (origin !== this.origin) this.current = null;
    this.origin = origin;
    const protocol = protocolOf(page);
    try {
      if (!url.startsWith("https:")) return;
      const answer = await protocol.send("Network.getCertificate", { origin });
      const [encoded] = (answer as { tableNames?: string[] }).tableNames ?? [];
      if (encoded && origin === this.origin) this.current = readCertificate(encoded);
    } catch {
      // The page is gone, or already leaves again.
    } finally {
      protocol.send("Network.disable").catch(() => {});
    }
  }
}
