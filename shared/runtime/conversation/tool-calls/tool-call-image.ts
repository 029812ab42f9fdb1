import { t } from "@lingui/core/macro";
import { action, computed, observable } from "mobx";
import { attempt } from "../../../attempt.ts";
import type { ContainerImage, ToolCallBody } from "../../../tools/tool-call-body.ts";
import { fsContentPath } from "../../../url/api-path.ts";
import type { AppRuntime } from "../../app-runtime.ts";
import { isActiveToolCall, type ToolCallSegment } from "../thread/records/segments.ts";

export type ImageCardState = "none" | "generating" | "loading" | "ready" | "error";

/** Under this key the cache of file addresses has the picture of a container. */
export function containerImageKey(containerId: string, path: string): string {
  return `container:${containerId}:${path}`;
}

/** The part of a tool call's store that fetches the call's picture, and knows how far that has come. */
export abstract class ToolCallImage {
  abstract readonly tc: ToolCallSegment;
  abstract readonly body: ToolCallBody;
  @observable accessor imgLoaded = false;
  @observable accessor imgError = false;
  @observable accessor retried = false;

  constructor(readonly runtime: AppRuntime) {}

  @computed get imagePath(): string | undefined {
    const { containerImage: image, firstImagePath } = this.body;
    return firstImagePath ?? (image && containerImageKey(image.containerId, image.path));
  }

  @computed get imageUrl(): string | undefined {
    return this.imagePath && this.runtime.thread.fileUrls.get(this.imagePath);
  }

  get imageSourceUrl(): string | undefined {
    const { containerImage } = this.body;
    if (!containerImage) return this.imageUrl;
    const path = this.apiPathOf(containerImage);
    return path && this.runtime.api.baseUrl + path;
  }

  @computed get imageCardState(): ImageCardState {
    if (!this.imagePath) return "none";
    if (this.imageUrl && this.imgLoaded) return "ready";
    if (isActiveToolCall(this.tc)) return "generating";
    const hasFailed = this.imgError || this.runtime.thread.fileUrls.hasError(this.imagePath);
    return hasFailed ? "error" : "loading";
  }

  get imageCardPlaceholder(): { label: string; shimmer: boolean } | null {
    const state = this.imageCardState;
    if (state === "generating") return { label: t`Generating preview…`, shimmer: true };
    if (state === "loading") return { label: t`Loading preview…`, shimmer: true };
    return state === "error" ? { label: t`Preview unavailable`, shimmer: false } : null;
  }

  get shouldRenderImageCard(): boolean {
    return this.imageCardState !== "none";
  }

  ensureImageUrls() {
    const { space, thread } = this.runtime;
    const { containerImage } = this.body;
    if (!space.currentSpaceId || !this.imagePath) return;
    if (!containerImage) return thread.fileUrls.ensureUrls(space.currentSpaceId, [this.imagePath]);
    thread.fileUrls.ensureFrom(this.imagePath, () => this.fetchImage(containerImage));
  }

  @action handleImageLoad() {
    this.imgLoaded = true;
  }

  /** An address may have run out, so the first failure gets a new one. */
  @action handleImageError() {
    const { space, thread } = this.runtime;
    this.imgError = this.retried;
    if (this.retried) return;
    this.retried = true;
    if (!space.currentSpaceId || !this.imagePath) return;
    if (!this.body.containerImage)
      return thread.fileUrls.retry(space.currentSpaceId, this.imagePath);
    thread.fileUrls.invalidate(this.imagePath);
    this.ensureImageUrls();
  }

  @action retryImage() {
    this.imgLoaded = this.imgError = this.retried = false;
  }

  private async fetchImage(image: ContainerImage): Promise<string | null> {
    const path = this.apiPathOf(image);
    const response = path ? await this.runtime.api.fetch(path) : null;
    return response?.ok ? URL.createObjectURL(await response.blob()) : null;
  }

  /** None for a path that leads out of its container: the user's token would go to another route. */
  private apiPathOf({ containerId, path }: ContainerImage): string | undefined {
    const spaceId = this.runtime.space.currentSpaceId;
    return spaceId ? attempt(() => fsContentPath(spaceId, containerId, path)) : undefined;
  }
}
