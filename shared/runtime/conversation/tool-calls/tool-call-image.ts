import { computed } from "mobx";
import { attempt } from "../../../attempt.ts";
import type { ContainerImage, ToolCallBody } from "../../../tools/tool-call-body.ts";
import { fsContentPath } from "../../../url/api-path.ts";
import type { AppRuntime } from "../../app-runtime.ts";

/** Under this key the cache of file addresses has the picture of a container. */
export function containerImageKey(containerId: string, path: string): string {
  return `container:${containerId}:${path}`;
}

/** The picture that a tool call has made: where it lies, and how the page gets it. */
export class ToolCallImage {
  constructor(
    private readonly runtime: AppRuntime,
    private readonly call: { readonly body: ToolCallBody },
  ) {}

  @computed get path(): string | undefined {
    const { containerImage: image, firstImagePath } = this.call.body;
    return firstImagePath ?? (image && containerImageKey(image.containerId, image.path));
  }

  @computed get url(): string | undefined {
    return this.path && this.runtime.thread.fileUrls.get(this.path);
  }

  get sourceUrl(): string | undefined {
    const { containerImage } = this.call.body;
    if (!containerImage) return this.url;
    const path = this.apiPathOf(containerImage);
    return path && this.runtime.api.baseUrl + path;
  }

  get isMissing(): boolean {
    return this.path !== undefined && this.runtime.thread.fileUrls.hasError(this.path);
  }

  ensureUrl() {
    const { space, thread } = this.runtime;
    const { containerImage } = this.call.body;
    if (!space.currentSpaceId || !this.path) return;
    if (!containerImage) return thread.fileUrls.ensureUrls(space.currentSpaceId, [this.path]);
    thread.fileUrls.ensureFrom(this.path, () => this.fetch(containerImage));
  }

  /** For an address that has run out. */
  renewUrl() {
    const { space, thread } = this.runtime;
    if (!space.currentSpaceId || !this.path) return;
    if (!this.call.body.containerImage) {
      return thread.fileUrls.retry(space.currentSpaceId, this.path);
    }
    thread.fileUrls.invalidate(this.path);
    this.ensureUrl();
  }

  private async fetch(image: ContainerImage): Promise<string | null> {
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
