import { t } from "@lingui/core/macro";
import { textOf } from "../../../json.ts";
import { followLog, type LogReader, type LogStream } from "./log-stream.ts";
import { readBody, readJsonResponse, refusalIn } from "./responses.ts";
import type { RouteClient } from "./route-client.ts";

export type ComponentAction = "start" | "stop" | "restart";
export type ProcessAction = ComponentAction | "run" | "enable" | "disable";

/** What came of publishing the last commit of an app. */
interface PublishAnswer {
  ok: boolean;
  /** Why it is not released. */
  deployError: string | null;
  /** It has no part that would have to be released. */
  deploySkipped: boolean;
  /** The release that brings it to its users. */
  deployJobId: string | null;
}

/** What the service does with generated apps and their processes. */
export class AppsApi {
  constructor(private readonly rpc: RouteClient) {}

  createApp(name: string, spaceId: string) {
    return readJsonResponse<Record<string, unknown>>(
      this.rpc.post("/apps/create", { json: { name, spaceId } }),
      (status) => t`Create app failed (${status})`,
    );
  }

  async callComponentAction(
    driveItemId: string,
    action: ComponentAction,
    { componentName }: { componentName?: string } = {},
  ): Promise<Record<string, unknown>> {
    const response = await this.rpc.post("/apps/:driveItemId/component/:action", {
      param: { driveItemId, action },
      query: { componentName },
    });
    const body = await readBody(response);
    // The error page of a gateway says neither yes nor no.
    if (body.ok ?? response.ok) return body;
    throw refusalIn(body, response.status, t`Component ${action} failed`);
  }

  /** Settles once the release is queued. */
  async publish(driveItemId: string, signal: AbortSignal): Promise<PublishAnswer> {
    const param = { driveItemId };
    const answer = await readJsonResponse<Record<string, unknown>>(
      this.rpc.post("/apps/:driveItemId/publish", { param }, { signal }),
    );
    return {
      ok: answer.ok === true,
      deployError: textOf(answer.deployError) || null,
      deploySkipped: answer.deploySkipped === true,
      deployJobId: (answer.deployQueued === true && textOf(answer.deployJobId)) || null,
    };
  }

  /** Releases a commit that was published before. Answers the id of the release, or null when there is none. */
  async deploy(
    driveItemId: string,
    source: { fromJobId?: string; publishedCommitHash?: string },
    signal: AbortSignal,
  ): Promise<string | null> {
    const request = { param: { driveItemId }, json: source };
    const { ok, deployQueued, deployJobId } = await readJsonResponse<Record<string, unknown>>(
      this.rpc.post("/apps/:driveItemId/deploy", request, { signal }),
    );
    return (ok === true && deployQueued === true && textOf(deployJobId)) || null;
  }

  async getComponentLogs(driveItemId: string): Promise<unknown> {
    const { ok, log } = await readBody(
      await this.rpc.get("/apps/:driveItemId/component/logs", { param: { driveItemId } }),
    );
    return (ok === true && log) || null;
  }

  async getProcessRuns(driveItemId: string, process: string, limit = 10): Promise<unknown[]> {
    const request = { param: { driveItemId }, query: { process, limit } };
    const { ok, runs } = await readBody(
      await this.rpc.get("/apps/:driveItemId/process/runs", request),
    );
    return ok === true && Array.isArray(runs) ? runs : [];
  }

  /** Where other programs call a process that has a webhook. */
  async getWebhookUrl(driveItemId: string, name: string): Promise<string> {
    const { url } = await readJsonResponse<{ url: string }>(
      this.rpc.get("/apps/:driveItemId/process/:name/webhook", { param: { driveItemId, name } }),
    );
    return url;
  }

  /** Only "run" takes an input. */
  async callProcessAction(
    driveItemId: string,
    action: ProcessAction,
    input: object = {},
  ): Promise<void> {
    const part = ["start", "stop", "restart"].includes(action) ? "component" : "process";
    const response = await this.rpc.post("/apps/:driveItemId/:part/:action", {
      param: { driveItemId, part, action },
      json: action === "run" ? input : undefined,
    });
    const body = await readBody(response);
    if (response.ok && body.ok !== false) return;
    const { status } = response;
    throw refusalIn(body, status, t`Process ${action} failed (${status})`);
  }

  streamLogSource(appId: string, sourceId: string, follow: boolean, reader: LogReader): LogStream {
    const request = { param: { appId, sourceId }, query: { follow: String(follow) } };
    const open = (options: RequestInit) =>
      this.rpc.get("/apps/:appId/logs/:sourceId", request, options);
    return followLog(open, reader);
  }

  streamDeployLogs(appId: string, jobId: string, reader: LogReader): LogStream {
    const request = { param: { appId, jobId } };
    const open = (options: RequestInit) =>
      this.rpc.get("/apps/:appId/deploy-jobs/:jobId/logs", request, options);
    return followLog(open, reader);
  }
}
