/*
 * Holds the active user's picture as an object URL, and the text of a failed upload. An uploaded
 * file isn't shown directly: its key goes to `syncAuth`, which calls `resolve`, and that downloads
 * the picture anew.
 */
import { t } from "@lingui/core/macro";
import { action, observable, runInAction } from "mobx";
import type { AppRuntime } from "../app-runtime.ts";
import { failureText } from "../ground/api/failure-text.ts";
import { readJsonResponse } from "../ground/api/responses.ts";

const avatarPath = "/account/avatar";

/** The picture of the user that the page works as. */
export class SessionAvatar {
  @observable accessor error: string | null = null;
  @observable accessor blobUrl: string | null = null;
  private generation = 0;

  constructor(private readonly runtime: AppRuntime) {}

  async resolve(): Promise<void> {
    // Of overlapping downloads only the one begun last may show its picture. `clear` raises the
    // number too, so a late answer can't bring back a picture.
    const generation = ++this.generation;
    const picture = this.runtime.session.user?.image ? await this.download() : null;
    if (generation === this.generation) this.show(picture);
  }

  private async update(file: Blob): Promise<void> {
    const { api, session } = this.runtime;
    // Taken before the upload, so that `syncAuth` drops the key if somebody else is active by its
    // end.
    const { user } = session;
    const body = new FormData();
    body.set("file", file, "avatar.jpg");
    const { key } = await readJsonResponse<{ key: string }>(
      api.fetch(avatarPath, { method: "POST", body }),
      (status) => t`Upload failed (${status})`,
    );
    if (user) await session.syncAuth({ id: user.id, image: key });
  }

  @action async updateWithStatus(file: Blob): Promise<void> {
    const { session } = this.runtime;
    const userId = session.user?.id;
    const failedText = t`Failed to upload avatar`;
    this.error = null;
    const error = await this.update(file).then(
      () => null,
      (reason) => failureText(reason, failedText) || failedText,
    );
    runInAction(() => {
      // The next user must not see the failure of the one before.
      if (session.user?.id === userId) this.error = error;
    });
  }

  @action clear() {
    this.generation++;
    this.error = null;
    this.show(null);
  }

  private download(): Promise<Blob | null> {
    return this.runtime.api
      .fetch(avatarPath)
      .then((response) => (response.ok ? response.blob() : null))
      .catch(() => null);
  }

  @action private show(picture: Blob | null) {
    // An object URL keeps its blob in memory until it is revoked.
    if (this.blobUrl) URL.revokeObjectURL(this.blobUrl);
    this.blobUrl = picture && URL.createObjectURL(picture);
  }
}
