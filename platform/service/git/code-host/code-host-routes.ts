import { Hono } from "hono";
import { isAskedByOwner, obstacleToComputers } from "../../computers/reach.ts";
import type { ServiceEnv } from "../../env.ts";
import { refuseForeigners } from "../../origins.ts";
import type { ServiceParts } from "../../parts.ts";
import { Refusal } from "../../refusal.ts";
import { answerGit } from "./http-backend.ts";
import { installPage } from "./install-page.ts";

/** Stands for one that has run out. */
const refusedToken = "expired";

/** Git names it in all that it asks for a push. */
const pushService = "git-receive-pack";

/** What git asks of the repositories at `/git/<owner>/<name>.git`, and the page of an account. */
export function codeHostRoutes(parts: ServiceParts): Hono<ServiceEnv> {
  const { codeHost, settings } = parts;
  const routes = new Hono<ServiceEnv>().use(refuseForeigners);
  routes.route("/install", installPage(parts));
  return routes.on(
    ["GET", "POST"],
    "/:owner{\\w[\\w.-]*}/:file{\\w[\\w.-]*\\.git}/:rest{.+}",
    async (c) => {
      const { owner, file, rest } = c.req.param();
      const repository = await codeHost.find(`${owner}/${file.slice(0, -".git".length)}`);
      if (!repository) throw new Refusal(404, "There is no such repository.");
      const { username, token } = credentialsOf(c.req.header("Authorization"));
      if (!repository.isPublic && (!token || token === refusedToken)) {
        c.header("WWW-Authenticate", 'Basic realm="Tovane"');
        return c.text("This repository needs a valid token.", 401);
      }
      const isPush = [rest, c.req.query("service")].some((name) => name?.endsWith(pushService));
      if (isPush && repository.isOfApp) {
        const obstacle = await obstacleToComputers(settings.computers, c.env?.incoming);
        // Git shows its user nothing but plain text.
        if (obstacle) return c.text(obstacle, 403);
      }
      // The address of an app tells everybody the name of its repository.
      const forOwner = repository.isOfApp ? "The code of an app is" : isPush && "Pushes are";
      if (forOwner && !(await isAskedByOwner(c))) {
        return c.text(`${forOwner} only for programs of the service's own user.`, 403);
      }
      return answerGit({
        request: c.req.raw,
        folder: codeHost.folder,
        path: `/${owner}/${file}/${rest}`,
        user: username || "anybody",
      });
    },
  );
}

function credentialsOf(header = "") {
  const encoded = /^Basic (.+)$/i.exec(header)?.[1] ?? "";
  const [username = "", token = ""] = Buffer.from(encoded, "base64").toString().split(/:(.*)/s);
  // Some hosts take a token in the place of the name.
  return { username, token: token || username };
}
