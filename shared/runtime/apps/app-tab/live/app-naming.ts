/*
 * Edits the name and the address of an app and prepares all that its share panel shows. The panel
 * draws shareOverlay and sends its requests to dispatchShare, which passes them to the slug, to
 * the public access or to the clipboard. Both texts are saved through app.carryOut, by rename in
 * the drive's tree and by move at the service. An active domain of the user's own takes the place
 * of the slug in the panel and in the copied link, and the slug can't be edited there meanwhile.
 */
import { t } from "@lingui/core/macro";
import { action, computed, observable } from "mobx";
import { SERVICE_APP_DOMAIN } from "../../../../build-settings/public-addresses.ts";
import { appHostUrl } from "../../../../url/app-address.ts";
import {
  isReservedAppSlug,
  isValidAppSlug,
  slugifyAppName,
  typedAppSlug,
} from "../../../../url/app-slug.ts";
import type { OpenApp } from "../open-app.ts";
import { requireOk } from "./app-request.ts";
import { EditedText } from "./edited-text.ts";
import type { AppShareAction, AppShareProps } from "./share-panel.ts";
import { TypedText } from "./typed-text.ts";

/** The name of an app, its address, and the panel in which it is shared. */
export class AppNaming {
  /** The panel is open. */
  @observable accessor isSharing = false;
  /** The panel begins with the address that there is, whatever has been typed for another one. */
  @observable private accessor isAddressEdited = false;
  readonly name: EditedText;
  /** Empty until the app is published. */
  readonly slug: EditedText;

  /**
   * The texts get functions and not values, so they follow the app when its name, its catalog
   * entry or isSample changes later.
   */
  constructor(private readonly app: OpenApp) {
    const isSample = () => app.isSample;
    this.name = new EditedText(new TypedText(app, "name"), {
      isSample,
      stored: () => app.name,
      // A name can't keep a slash: "Sales/Q3" is saved as "Sales-Q3".
      finished: (text) => text.trim().replaceAll("/", "-"),
      save: (name) => app.carryOut("Update app name", () => this.rename(name)),
    });
    this.slug = new EditedText(new TypedText(app, "slug"), {
      isSample,
      // The name of an installed app is its publisher's.
      stored: () => (app.catalogEntry?.isOwned && app.catalogEntry.slug) || "",
      typed: typedAppSlug,
      finished: slugifyAppName,
      // Checked by form and against the reserved words: "docs" is well formed and still refused.
      obstacleTo: (slug) =>
        isValidAppSlug(slug) && !isReservedAppSlug(slug)
          ? null
          : t`No app can have the address "${slug}".`,
      save: (slug) => app.carryOut("Update app URL", () => this.move(slug)),
    });
  }

  /** There is an address to care for. */
  get hasAddress(): boolean {
    // Both are needed: a published app whose catalog entry is missing or belongs to someone else
    // has an empty stored slug.
    return this.app.live.isPublished && this.slug.value !== "";
  }

  /** What stands around the slug in the address. */
  get urlParts(): string[] {
    // The star marks the place of the slug. With the environment "local" the first part ends in
    // "local--" and the second begins with the dot after the slug.
    return this.urlOf("*").split("*");
  }

  /** Null while there is nothing to share. */
  @computed get shareOverlay(): AppShareProps | null {
    // With an active domain the address is cut at its host name, otherwise at the place of the
    // slug. Either way the prefix, urlValue and suffix together make up the address.
    const { domain, live } = this.app;
    const { activeHostname, activeUrl } = domain;
    const { isAddressEdited, slug } = this;
    if (!live.url || !this.hasAddress) return null;
    const [urlPrefix = "", urlSuffix = ""] =
      activeHostname && activeUrl ? activeUrl.split(activeHostname) : this.urlParts;
    const urlAction = this.urlAction;
    const name = this.name.value;
    const access = live.isPublic
      ? t`Anyone with the link can open this app without signing in.`
      : t`People must sign in to Tovane to open this link.`;
    // The address leads each computer to itself.
    const isHere = new URL(activeUrl ?? this.urlOf("")).hostname.endsWith(".localhost");
    return {
      title: t`Share ${name}`,
      accessLabel: t`Public access`,
      accessDescription: isHere ? `${access} ${t`It opens on this computer only.`}` : access,
      isPublic: live.isPublic,
      canChangePublicAccess: live.isPublished,
      publicAccessSaving: live.isSavingAccess,
      urlLabel: t`App URL`,
      urlPrefix,
      urlValue: activeHostname ?? (isAddressEdited ? slug.input : slug.value),
      urlSuffix,
      urlEditable: !activeHostname && !slug.isSaving,
      urlAction,
      urlActionLabel: { copy: t`Copy link`, save: t`Save`, saving: t`Saving…` }[urlAction],
      slugError: isAddressEdited ? slug.error : null,
    };
  }

  @action requestShare() {
    // Without an address the request is dropped, so isSharing can't become true with nothing to
    // show.
    if (!this.shareOverlay) return;
    this.isAddressEdited = false;
    this.isSharing = true;
  }

  @action closeShare() {
    this.isSharing = false;
  }

  @action dispatchShare(request: AppShareAction) {
    switch (request.type) {
      case "set-public":
        return void this.app.live.setPublic(request.value);
      case "set-slug":
        // From the first change on, the panel shows the input and its error instead of the present
        // slug. A text typed earlier elsewhere stays hidden until then.
        this.isAddressEdited = true;
        return this.slug.type(request.value);
      case "save-slug":
        // Before any edit in the panel, slug may hold an older typed text that the user doesn't
        // see here. Saving it would move the app to an unexpected address.
        return void (this.isAddressEdited && this.slug.save());
      case "copy-link":
        return this.copyLink();
    }
  }

  copyLink() {
    const { domain, runtime } = this.app;
    // This takes slug.value and not slug.input, so a half-typed address never gets into the link.
    const url = domain.activeUrl ?? this.urlOf(this.slug.value);
    void runtime.copyToClipboard(url, t`Link copied`);
  }

  private get urlAction(): AppShareProps["urlAction"] {
    // The order matters: with an active domain the link can be copied even while a slug is being
    // saved, and a save under way comes before the question whether there is something to save.
    if (this.app.domain.activeHostname) return "copy";
    if (this.slug.isSaving) return "saving";
    return this.isAddressEdited && this.slug.canSave ? "save" : "copy";
  }

  private urlOf(slug: string): string {
    const { api, env } = this.app.runtime;
    // The slug "ideas" stays as it is in prod and becomes "local--ideas" in the environment
    // "local", so the environments don't share host names.
    const name = env === "prod" ? slug : `${env}--${slug}`;
    return appHostUrl(`${name}.${SERVICE_APP_DOMAIN}`, api.baseUrl);
  }

  private async rename(name: string): Promise<void> {
    const { appId, runtime } = this.app;
    // The rename is done in the tree, so that is opened first. If there is still none, isRenamed
    // is undefined and the error below is thrown, as for a refused rename.
    await runtime.drive.openTree();
    const isRenamed = await runtime.drive.tree?.itemChanges.rename(appId, name);
    if (!isRenamed) throw new Error(t`Could not rename the app`);
    runtime.toast.success(t`App renamed`);
  }

  private async move(slug: string): Promise<void> {
    const { appId, runtime } = this.app;
    const request = runtime.api.rpc.patch("/apps/:appId/slug", {
      param: { appId },
      json: { slug },
    });
    // A refusal throws here, with the service's words if it gave some, and the success toast is
    // skipped. The catalog entry is not changed here.
    await requireOk(request, t`Could not update the app URL`);
    runtime.toast.success(t`App URL updated`);
  }
}
