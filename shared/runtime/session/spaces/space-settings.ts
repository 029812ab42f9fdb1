import { t } from "@lingui/core/macro";
import { action, compareStructural, computed, observable, reaction, runInAction } from "mobx";
import { updateSpaceLogoPath } from "../../../sync/queries/spaces.ts";
import { pathSegment } from "../../../url/api-path.ts";
import type { AppRuntime } from "../../app-runtime.ts";
import { failureText } from "../../ground/api/failure-text.ts";
import { readJsonResponse } from "../../ground/api/responses.ts";
import { Disposers } from "../../ground/stores/disposers.ts";

type SpaceChange = "rename" | "logo" | "delete";

/** What the user changes of the open space: its name, its logo, and whether it exists. */
export class SpaceSettings {
  /** The name as it is being edited. */
  @observable accessor nameDraft = "";

  /** Its new name is being written. The row of a new space may be long in coming, and the user go on meanwhile. */
  @observable private accessor renamedId: string | null = null;
  /** Why the last change of each kind has failed. */
  private readonly errors = observable.map<SpaceChange, string>();
  private readonly disposers = new Disposers();

  constructor(private readonly runtime: AppRuntime) {
    this.disposers.add(
      reaction(
        () => this.place,
        () => this.errors.clear(),
        { equals: compareStructural },
      ),
      reaction(
        () => ({ id: this.space?.id, name: this.space?.name ?? "" }),
        ({ name }) => this.setNameDraft(name),
        { fireImmediately: true, equals: compareStructural },
      ),
    );
  }

  close() {
    this.disposers.dispose();
  }

  errorOf(change: SpaceChange): string | undefined {
    return this.errors.get(change);
  }

  @computed get isRenaming(): boolean {
    return this.renamedId !== null && this.renamedId === this.space?.id;
  }

  @computed get nameDraftChanged(): boolean {
    const name = this.nameDraft.trim();
    return name !== "" && name !== this.space?.name;
  }

  @action setNameDraft(name: string) {
    this.nameDraft = name;
  }

  async saveNameDraft(): Promise<void> {
    const spaceId = this.space?.id;
    if (!spaceId || !this.nameDraftChanged || this.isRenaming) return;
    this.setRenamedId(spaceId);
    await this.change("rename", spaceId, t`Failed to rename`, () =>
      this.runtime.space.renameSpace(spaceId, this.nameDraft.trim()),
    );
    if (this.renamedId === spaceId) this.setRenamedId(null);
  }

  async updateLogo(spaceId: string, logo: Blob): Promise<void> {
    await this.change("logo", spaceId, t`Failed to upload logo`, () => this.upload(spaceId, logo));
  }

  /** Another space opens at once, and the page closes with the last one. So a failure is told in a toast too. */
  async deleteSpace(spaceId: string): Promise<void> {
    const { session, space, toast } = this.runtime;
    const userId = session.user?.id;
    const error = await this.change("delete", spaceId, t`Failed to delete space`, () =>
      space.deleteSpace(spaceId),
    );
    if (error && session.user?.id === userId) toast.error(error);
  }

  private get space() {
    return this.runtime.space.currentSpace;
  }

  /** What comes of a change after either of them is another concerns nobody any more. */
  private get place() {
    const { session, space } = this.runtime;
    return { spaceId: space.currentSpaceId, userId: session.user?.id };
  }

  /** Answers why it has failed. */
  @action private async change(
    change: SpaceChange,
    spaceId: string,
    failedText: string,
    make: () => Promise<void>,
  ): Promise<string | null> {
    const place = { ...this.place, spaceId };
    this.errors.delete(change);
    try {
      await make();
      return null;
    } catch (reason) {
      const error = failureText(reason, failedText) || failedText;
      if (compareStructural(place, this.place)) runInAction(() => this.errors.set(change, error));
      return error;
    }
  }

  private async upload(spaceId: string, logo: Blob): Promise<void> {
    const { api, db, space } = this.runtime;
    const body = new FormData();
    body.append("file", logo, "logo.jpg");
    const { path } = await readJsonResponse<{ path: string }>(
      api.fetch(`/spaces/${pathSegment(spaceId)}/thread-files/upload`, { method: "POST", body }),
      (status) => t`Upload failed (${status})`,
    );
    await space.list.untilStored(spaceId, { logoPath: path });
    await db.execute(...updateSpaceLogoPath(spaceId, path, Date.now()));
  }

  @action private setRenamedId(spaceId: string | null) {
    this.renamedId = spaceId;
  }
}

/** Made by the first view that needs it. */
export function spaceSettingsOf(runtime: AppRuntime): SpaceSettings {
  runtime.spaceSettings.store ??= new SpaceSettings(runtime);
  return runtime.spaceSettings.store;
}
