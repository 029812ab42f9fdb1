/*
 * Keeps the domain row of one app as the database last gave it, and asks the service for changes
 * to it. Once init has been called, a watched query fills row, and the getters derive the host
 * name, address, status and DNS records from that. The methods add, check and remove go through
 * run, which lets one request through at a time and shows a failure as a toast. None of them
 * writes row, so their outcome shows once the query delivers it. The watch lasts until close.
 */
import { t } from "@lingui/core/macro";
import { action, computed, observable, observableRef, runInAction } from "mobx";
import { isRecord, listOf, parseJson, textOf } from "../../../../json.ts";
import type { SqlRow } from "../../../../sync/engine.ts";
import { selectAppDomain } from "../../../../sync/queries/apps.ts";
import { appHostUrl } from "../../../../url/app-address.ts";
import { failureText } from "../../../ground/api/failure-text.ts";
import { Disposers } from "../../../ground/stores/disposers.ts";
import type { OpenApp } from "../open-app.ts";
import { requireOk } from "./app-request.ts";
import { TypedText } from "./typed-text.ts";

/** An entry that the user makes at the provider of the domain. */
export interface DnsRecord {
  /**
   * The place of the record in the stored list, as text. It holds only as long as the order of
   * that list does.
   */
  id: string;
  type: string;
  name: string;
  value: string;
  purpose: string;
}

export interface DomainStatus {
  tone: "green" | "yellow" | "red";
  label: string;
  description: string;
  /** Something is awaited. */
  pulses: boolean;
}

/** The host name of the user's own that leads to a released app. The service writes its row. */
export class AppDomain {
  /**
   * Replaced as a whole with each result of the query.
   */
  @observableRef accessor row: SqlRow | null = null;
  @observable accessor isExpanded = false;
  /** There is one request at a time. */
  @observable accessor running: "add" | "check" | "remove" | null = null;
  private readonly draft: TypedText;
  private readonly disposers = new Disposers();

  constructor(private readonly app: OpenApp) {
    this.draft = new TypedText(app, "domain");
  }

  init() {
    this.disposers.add(
      this.app.runtime.db.watchQuery(
        () => selectAppDomain(this.app.appId),
        ([row = null]) => {
          // A query without a result gives null here by the default, and hostname, activeHostname
          // and activeUrl become null with it.
          this.row = row;
        },
        runInAction,
      ),
    );
  }

  close() {
    this.disposers.dispose();
  }

  /** What the user has typed for a new one. */
  get hostnameDraft(): string {
    return this.draft.value ?? "";
  }

  get hostname(): string | null {
    // An empty text counts as no host name, so callers need to test for null alone.
    return textOf(this.row?.hostname) || null;
  }

  /** Set once it leads to the app. */
  get activeHostname(): string | null {
    // A domain that is still pending or has failed gives null, which keeps the app's own address
    // in use for sharing.
    return this.row?.status === "active" ? this.hostname : null;
  }

  get activeUrl(): string | null {
    const { activeHostname } = this;
    return activeHostname && appHostUrl(activeHostname, this.app.runtime.api.baseUrl);
  }

  /** Why the app can have none yet. One that it has can be disconnected at any time. */
  get obstacle(): string | null {
    const { details, live } = this.app;
    // This comes before the other checks: an app with a domain may since have become private or
    // lost its UI component, and must not be blocked for that.
    if (this.hostname) return null;
    if (!live.isPublic) return t`Make the app public before connecting a custom domain.`;
    if (live.canOpen && details.hasUiComponent) return null;
    return t`Publish a UI component before connecting a custom domain.`;
  }

  get status(): DomainStatus {
    const { row } = this;
    const hostname = this.hostname ?? "";
    // A check under way hides what the row says, even when that is active or an error, until run
    // has ended.
    if (this.running === "check") {
      return waiting(t`Checking`, t`Re-checking DNS and certificate status.`);
    }
    switch (row?.status) {
      case "active":
        return {
          tone: "green",
          label: t`Live`,
          description: hostname.endsWith(".localhost")
            ? t`${hostname} is live. It opens on this computer only.`
            : t`${hostname} is live with HTTPS.`,
          pulses: false,
        };
      case "error":
        return {
          tone: "red",
          label: t`Failed`,
          description: textOf(row.validation_error) || t`Domain verification failed.`,
          pulses: false,
        };
      case "pending_certificate":
        return waiting(
          t`Issuing certificate`,
          t`DNS looks ready. Waiting for the HTTPS certificate.`,
        );
      // This takes in a row that is missing and a status not named above, such as pending_dns.
      default:
        return waiting(
          t`Waiting for DNS`,
          t`Add these at your domain provider, then check status.`,
        );
    }
  }

  @computed get dnsRecords(): readonly DnsRecord[] {
    // The column holds JSON text. An entry that is no record, or lacks one of the four texts, is
    // left out without harm to the others.
    return listOf(parseJson(this.row?.dns_records)).flatMap((record, index) => {
      if (!isRecord(record)) return [];
      const [type, name, value, purpose] = ["type", "name", "value", "purpose"].map((key) =>
        textOf(record[key]),
      );
      if ([type, name, value, purpose].includes(undefined)) return [];
      // The index is that of the stored list, before anything is left out: if the second of three
      // entries is dropped, the ids are "0" and "2".
      return [{ id: `${index}`, type, name, value, purpose } as DnsRecord];
    });
  }

  get canAdd(): boolean {
    return this.hostnameDraft.trim() !== "" && !this.running;
  }

  setHostnameDraft(text: string) {
    // An emptied field is kept as null, which hostnameDraft gives back as an empty text.
    this.draft.set(text || null);
  }

  @action toggleExpanded() {
    this.isExpanded = !this.isExpanded;
  }

  async add(): Promise<void> {
    // Taken before the request starts, so that the name sent is the one that stood in the field at
    // the call.
    const hostname = this.hostnameDraft.trim();
    if (!this.canAdd) return;
    const { appId, runtime } = this.app;
    await this.run("add", "Add domain", async () => {
      await requireOk(
        runtime.api.rpc.post("/apps/:appId/domain", { param: { appId }, json: { hostname } }),
        t`Failed to add domain`,
      );
      // Reached only when the service has accepted the name. After a failure the text stays in the
      // field to be corrected.
      this.setHostnameDraft("");
    });
  }

  async check(): Promise<void> {
    const { appId, runtime } = this.app;
    await this.run("check", "Check domain", () =>
      requireOk(
        runtime.api.rpc.post("/apps/:appId/domain/check", { param: { appId } }),
        t`Failed to check domain`,
      ),
    );
  }

  async remove(): Promise<void> {
    const { appId, runtime } = this.app;
    // The question is asked before run, so running is still null while it stands open. If another
    // request has begun by the time of the answer, run does nothing.
    const isMeant = await runtime.confirm({
      title: t`Disconnect custom domain?`,
      description: t`This disconnects the domain from the live app. DNS records at your provider are not changed.`,
      confirmLabel: t`Disconnect`,
      danger: true,
    });
    if (!isMeant) return;
    await this.run("remove", "Remove domain", () =>
      requireOk(
        runtime.api.rpc.delete("/apps/:appId/domain", { param: { appId } }),
        t`Failed to remove domain`,
      ),
    );
  }

  open() {
    const { activeUrl } = this;
    // Without an active domain there is no address, and the call does nothing.
    if (activeUrl) this.app.openPublished("Open domain", activeUrl);
  }

  copyValue({ value }: DnsRecord) {
    void this.app.carryOut("Copy DNS value", async () => {
      await this.app.runtime.copyToClipboard(value, t`Copied DNS value`);
    });
  }

  private async run(
    kind: NonNullable<AppDomain["running"]>,
    label: string,
    work: () => Promise<void>,
  ): Promise<void> {
    // There is no await between this test and setRunning(kind), so two calls in quick succession
    // can't both get through. The later one is dropped, not queued.
    if (this.running) return;
    const setRunning = (running: AppDomain["running"]) =>
      runInAction(() => {
        // The second call comes after an await, where an action around run would no longer hold,
        // so each change gets its own.
        this.running = running;
      });
    setRunning(kind);
    try {
      await this.app.carryOut(label, work);
    } catch (error) {
      // The error ends here: add, check and remove don't reject for it, and running is set back to
      // null below. Otherwise canAdd would stay false and each later request would be dropped.
      this.app.runtime.toast.error(failureText(error));
    }
    setRunning(null);
  }
}

/**
 * The states that pass without the user doing more in the app share the yellow tone and the pulse.
 */
function waiting(label: string, description: string): DomainStatus {
  return { tone: "yellow", label, description, pulses: true };
}
