import { t } from "@lingui/core/macro";
import type {
  FillableSecret,
  GroupNames,
  GroupPlace,
  SecretBodyMode,
  SecretField,
  SecretKind,
  SecretScope,
  SecretValues,
} from "../../../types/secret.ts";
import { pathSegment } from "../../../url/api-path.ts";
import type { AppRuntime } from "../../app-runtime.ts";
import { expectOkResponse, readJsonResponse } from "../../ground/api/responses.ts";

export interface NewSecret extends Partial<SecretScope> {
  type: SecretKind;
  name: string;
  payload: SecretValues;
  bodyMode?: SecretBodyMode;
  metadata?: SecretValues | null;
  fields?: readonly SecretField[];
}

/** What is left out stays as it is. */
export interface SecretChanges {
  name?: string;
  payload?: SecretValues;
  metadata?: SecretValues;
  fields?: readonly SecretField[];
  expiresAt?: number;
}

/** What the service does with the secrets of the open space. */
export class SecretsApi {
  constructor(private readonly runtime: AppRuntime) {}

  async reveal(secretId: string): Promise<SecretValues> {
    const answer = this.rpc.get(this.path(secretId, "reveal"));
    const failure = () => t`Failed to load secret values`;
    return (await readJsonResponse<{ payload: SecretValues }>(answer, failure)).payload;
  }

  /** What the forms of web pages can be filled with. */
  async listFillable(): Promise<FillableSecret[]> {
    const answer = this.rpc.get(this.path("fill"));
    return (await readJsonResponse<{ secrets: FillableSecret[] }>(answer)).secrets;
  }

  create(json: NewSecret): Promise<{ id: string }> {
    return this.make(this.path(), json);
  }

  update(secretId: string, json: SecretChanges): Promise<void> {
    return expectOkResponse(this.rpc.put(this.path(secretId), { json }));
  }

  move(secretId: string, json: SecretScope): Promise<void> {
    return expectOkResponse(this.rpc.patch(this.path(secretId, "scope"), { json }));
  }

  delete(secretId: string): Promise<void> {
    return expectOkResponse(this.rpc.delete(this.path(secretId)));
  }

  /** Makes a collection, or an environment in one. */
  createGroup(json: GroupNames, collectionId?: string): Promise<{ id: string; slug: string }> {
    const within = collectionId ? [collectionId, "environments"] : [];
    return this.make(this.path("collections", ...within), json, () =>
      collectionId
        ? t`Failed to create environment. Please try again.`
        : t`Failed to create collection. Please try again.`,
    );
  }

  renameGroup(scope: GroupPlace, json: GroupNames): Promise<void> {
    return expectOkResponse(this.rpc.patch(this.groupPath(scope), { json }));
  }

  deleteGroup(scope: GroupPlace): Promise<void> {
    return expectOkResponse(this.rpc.delete(this.groupPath(scope)));
  }

  /** Whoever gets no answer would try again, and have it twice. */
  private make<Made>(path: `/${string}`, json: object, failure?: () => string): Promise<Made> {
    const { api } = this.runtime;
    const answer = api.sendUntilAnswered((options) => api.rpc.post(path, { json }, options));
    return readJsonResponse(answer, failure);
  }

  private get rpc() {
    return this.runtime.api.rpc;
  }

  private groupPath({ id, collectionId }: GroupPlace) {
    return collectionId
      ? this.path("collections", collectionId, "environments", id)
      : this.path("collections", id);
  }

  private path(...segments: string[]): `/${string}` {
    const spaceId = this.runtime.space.currentSpaceId;
    if (!spaceId) throw new Error("No space is open.");
    return `/${["spaces", spaceId, "secrets", ...segments].map(pathSegment).join("/")}`;
  }
}
