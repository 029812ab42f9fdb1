import { Hono } from "hono";
import { z } from "zod";
import { computerOf } from "../computers/refusals.ts";
import type { ServiceEnv } from "../env.ts";
import type { ServiceParts } from "../parts.ts";
import { parseBody, Refusal, readBody } from "../refusal.ts";
import { requireMember, requirePerson } from "../spaces/require-member.ts";
import type { ManagedProxies } from "./managed-proxies.ts";

const time = z.coerce.number().int().nonnegative().optional();

/** What members do with the browsers of a space's computers. */
export function browserRoutes(parts: ServiceParts, proxies: ManagedProxies): Hono<ServiceEnv> {
  const { browsers, desktopBrowsers, pairingPages } = parts;
  const member = requireMember(parts);
  const placeOn = (spaceId: string, computerId: string) => {
    if (computerOf(parts, spaceId, computerId)) return { spaceId, computerId };
    throw new Refusal(404, "There is no such computer in this space.");
  };
  const profileOf = (spaceId: string, id: string) =>
    browsers.require("browser_profiles", spaceId, id);

  return (
    new Hono<ServiceEnv>()
      .basePath("/:spaceId/browsers")
      // Nothing here solves the challenges that pages show.
      .get("/verification/availability", member, (c) => c.json({ available: false }))
      .post("/sessions", member, async (c) => {
        const { computerId } = await readBody(c, z.object({ computerId: z.string() }));
        const session = browsers.openSession(placeOn(c.req.param("spaceId"), computerId));
        return c.json({ sessionId: session.id, url: session.url, protocol: session.protocol });
      })
      .delete("/sessions/:sessionId", member, (c) => {
        const { spaceId, sessionId } = c.req.param();
        browsers.endSession(browsers.require("browser_sessions", spaceId, sessionId));
        return c.json({});
      })
      .post("/extension/connect", member, async (c) => {
        const body = z.object({ computerId: z.string(), browser: z.string() });
        const { computerId, browser } = await readBody(c, body);
        const place = placeOn(c.req.param("spaceId"), computerId);
        const { profile, session } = browsers.connect(place, browser);
        const { id, name, provider, provider_ref: providerRef } = profile;
        const user = { userId: c.get("identity"), spaceId: place.spaceId };
        pairingPages.open(user, String(session.id));
        return c.json({
          profile: { id, name, provider, providerRef },
          session: { id: session.id },
        });
      })
      .post("/extension/disconnect", member, async (c) => {
        const { profileId } = await readBody(c, z.object({ profileId: z.string() }));
        browsers.disconnect(profileOf(c.req.param("spaceId"), profileId));
        return c.json({});
      })
      .delete("/profiles/:profileId", member, (c) => {
        const { spaceId, profileId } = c.req.param();
        browsers.deleteProfile(profileOf(spaceId, profileId));
        return c.json({});
      })
      .post("/profiles/:profileId/proxy/enable", member, async (c) => {
        const { spaceId, profileId } = c.req.param();
        const { country } = await readBody(c, z.object({ country: z.string().optional() }));
        proxies.enable(profileOf(spaceId, profileId), country);
        return c.json({});
      })
      .post("/profiles/:profileId/proxy/disable", member, (c) => {
        const { spaceId, profileId } = c.req.param();
        proxies.disable(profileOf(spaceId, profileId));
        return c.json({});
      })
      .post("/profiles/:profileId/proxy/:way{retry|rotate}", member, (c) => {
        const { spaceId, profileId } = c.req.param();
        proxies.reconnect(profileOf(spaceId, profileId));
        return c.json({});
      })
      .delete("/history", member, requirePerson(parts), async (c) => {
        const span = parseBody(z.object({ from: time, to: time }), c.req.query());
        await parts.browserHistory.clear(c.get("identity"), c.req.param("spaceId"), span);
        return c.json({});
      })
      .post("/tabs/:tabId/focus", member, async (c) => {
        const { spaceId, tabId } = c.req.param();
        const tab = browsers.require("browser_tabs", spaceId, tabId);
        await desktopBrowsers.focusPage(tab);
        browsers.focusTab(tab);
        return c.json({});
      })
  );
}
