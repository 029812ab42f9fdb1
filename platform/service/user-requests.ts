import type { ContentfulStatusCode } from "hono/utils/http-status";
import type { SyncUploadOp, SyncUploadResponse } from "#shared/sync/upload.ts";
import type { Tokens } from "./auth/tokens.ts";
import { obstacleToCaller, workFor } from "./computers/current-caller.ts";
import { parseJson } from "./parse-json.ts";
import { Refusal } from "./refusal.ts";

/** Asks the service's own routes in the name of a user, who may do no more by this than by any client. */
export class UserRequests {
  /** Given once the routes are there. */
  answer: (request: Request) => Response | Promise<Response> = () => {
    throw new Refusal(503, "The service is starting.");
  };

  constructor(private readonly tokens: Tokens) {}

  /** The route is a method and a path. What it refuses is thrown. */
  async ask<Body>(userId: string, route: string, body?: object): Promise<Body> {
    return parseJson(await this.read(userId, route, body)) as Body;
  }

  /** As `ask`, for what is no JSON. */
  async read(userId: string, route: string, body?: object): Promise<string> {
    const [method, path] = route.split(" ");
    const headers = { Authorization: `Bearer ${await this.tokens.sign(userId)}` };
    const init = { method, headers, body: body && JSON.stringify(body) };
    const response = await workFor(obstacleToCaller(), () =>
      this.answer(new Request(`http://service${path}`, init)),
    );
    const text = await response.text();
    if (response.ok) return text;
    const answer = parseJson(text) as { message?: string } | null;
    const status = response.status as ContentfulStatusCode;
    throw new Refusal(status, answer?.message || text || "This was refused.");
  }

  /** Writes rows as a client of the user does. */
  async upload(userId: string, ...ops: SyncUploadOp[]): Promise<void> {
    const { errors } = await this.ask<SyncUploadResponse>(userId, "POST /sync", { ops });
    const [error] = errors;
    if (error) throw new Refusal(422, error.message.replace(/\.?$/, "."));
  }
}
