import type { IncomingMessage } from "node:http";
import type { Socket } from "node:net";
import type { Duplex } from "node:stream";
import { type Context, type Handler, Hono } from "hono";
import { limitApiKeys } from "./api-keys/api-key-access.ts";
import { apiKeyRoutes } from "./api-keys/api-key-routes.ts";
import { appRoutes, appStartRoute } from "./apps/app-routes.ts";
import { previewHostApp, previewHostName } from "./apps/preview-host.ts";
import { appHost } from "./apps/releases/app-host.ts";
import { releaseRoutes } from "./apps/releases/release-routes.ts";
import { startApps } from "./apps/start-apps.ts";
import { webhooksPath } from "./apps/webhooks/webhook-addresses.ts";
import { webhookAddressRoute, webhookHost } from "./apps/webhooks/webhook-routes.ts";
import { accountRoutes } from "./auth/account-routes.ts";
import { providerRoutes } from "./auth/provider-routes.ts";
import { signInRoutes } from "./auth/sign-in-routes.ts";
import { automationRoutes } from "./automations/automation-routes.ts";
import { AutomationRuns } from "./automations/automation-runs.ts";
import { AutomationUploads } from "./automations/automation-uploads.ts";
import { browserImportRoutes } from "./browser-import/import-routes.ts";
import { browserRoutes } from "./browsers/browser-routes.ts";
import { ManagedProxies } from "./browsers/managed-proxies.ts";
import { pairingPage } from "./browsers/pairing-page.ts";
import { catalogRoutes } from "./catalog/catalog-routes.ts";
import { installedAppHost, installedAppId } from "./catalog/installed-app-host.ts";
import { changeRoutes } from "./changes/change-routes.ts";
import { chatAppRoutes } from "./chat-apps/chat-app-routes.ts";
import { messagingRoutes } from "./chat-apps/setup-routes.ts";
import { computerRoutes } from "./computers/computer-routes.ts";
import { ComputerSockets } from "./computers/computer-sockets.ts";
import { workFor } from "./computers/current-caller.ts";
import { DeviceUploads } from "./computers/device-uploads.ts";
import { installRoutes } from "./computers/install/install-routes.ts";
import { LeftComputers } from "./computers/left-computers.ts";
import { lifecycleRoutes } from "./computers/lifecycle-routes.ts";
import { liveSessionRoutes } from "./computers/live-session-routes.ts";
import { maintenanceRoutes } from "./computers/maintenance-routes.ts";
import { notifyOnReturn } from "./computers/notify-devices.ts";
import { obstacleToComputers } from "./computers/reach.ts";
import { rpcRoute } from "./computers/rpc-route.ts";
import { ScreenSockets } from "./computers/screens/screen-sockets.ts";
import { SessionRemovals } from "./computers/session-removals.ts";
import { connectionRoutes } from "./connections/connection-routes.ts";
import { ToolResults } from "./conversation/agent/tools/tool-results.ts";
import { startChat } from "./conversation/chat.ts";
import { chatRoutes } from "./conversation/routes/chat-routes.ts";
import { watchRefusals } from "./conversation/routes/refusals.ts";
import { threadRoutes } from "./conversation/routes/thread-routes.ts";
import { databaseChangesPage, databaseRoutes } from "./databases/database-routes.ts";
import { devRoutes } from "./dev/dev-routes.ts";
import { withFaults } from "./dev/faults.ts";
import { transcriptionRoutes } from "./dictation/transcription-routes.ts";
import { obstacleToConnection, obstacleToRequest } from "./door.ts";
import type { ServiceEnv } from "./env.ts";
import { fakeProviderRoutes } from "./fake-providers/routes.ts";
import { fileHostApp } from "./file-host/file-host-app.ts";
import { fileHostName } from "./file-host/file-hosts.ts";
import { fileHostTokenRoute } from "./file-host/token-route.ts";
import { previewSecretRoutes } from "./file-host/typed-secret-routes.ts";
import { driveRoutes } from "./files/drive-routes.ts";
import { entryRoutes } from "./files/entry-routes.ts";
import { fileRoutes } from "./files/file-routes.ts";
import { moveOldFiles } from "./files/move-old-files.ts";
import { fullDiskText, isDiskFull } from "./full-disk.ts";
import { checkoutRoutes } from "./git/checkout/checkout-routes.ts";
import { codeHostRoutes } from "./git/code-host/code-host-routes.ts";
import { connectingRoutes } from "./git/connecting/connecting-routes.ts";
import { correctPlaces } from "./git/correct-places.ts";
import { hourly } from "./hourly.ts";
import { inPortions } from "./in-portions.ts";
import { modelRoutes } from "./models/model-routes.ts";
import { allowPageOrigins, refuseAgents, refuseForeignFrames } from "./origins.ts";
import { createParts, type ServiceBasis } from "./parts.ts";
import { errorAnswer, missingAnswer } from "./plain-page.ts";
import { broadcastRoutes } from "./realtime/broadcast-routes.ts";
import { MuxSockets } from "./realtime/mux-sockets.ts";
import { RequestChannel } from "./realtime/request-channel.ts";
import { RowPushes } from "./realtime/row-pushes.ts";
import { Refusal } from "./refusal.ts";
import { limitBodies } from "./request-size.ts";
import { sampleRoutes } from "./samples/sample-routes.ts";
import { SkillUploads } from "./skills/skill-uploads.ts";
import { LeftRows } from "./spaces/left-rows.ts";
import { invitationRoutes, memberRoutes } from "./spaces/member-routes.ts";
import { spaceRoutes } from "./spaces/space-routes.ts";
import { messengerHost, messengerHostName } from "./support/messenger-host.ts";
import { supportRoutes } from "./support/support-routes.ts";
import { connectionPath } from "./sync/connection.ts";
import { SyncConnections } from "./sync/connections.ts";
import { listedChoices } from "./sync/listed-choices.ts";
import { syncRoutes } from "./sync/sync-routes.ts";
import type { SyncedRows } from "./sync/synced-rows.ts";
import { forgetAnswers } from "./sync/uploads.ts";
import { LeftFiles } from "./thread-files/left-files.ts";
import { threadFileRoutes } from "./thread-files/thread-file-routes.ts";
import { updateFeed } from "./updates/update-feed.ts";
import { secretRoutes } from "./vault/secret-routes.ts";
import { filterList } from "./web-sites/ad-pages.ts";
import { localName, webSites } from "./web-sites/site-hosts.ts";
import { WebSockets } from "./web-sockets.ts";

export interface ServiceOptions extends ServiceBasis {
  /** Answers what no route does; without it the service is an API alone. */
  pages?: Handler;
}

/** All that a service answers, whatever server it runs behind. */
export interface Service {
  app: Hono<ServiceEnv>;
  /** Through it other parts of the service write rows that clients hold too. */
  rows: SyncedRows;
  /** A page that says its last words and closes is nobody's by the time that they are read. So it is asked for as it connects. */
  noteConnection(socket: Socket): void;
  /** Takes over a connection that asks to become a web socket. */
  upgrade(request: IncomingMessage, socket: Duplex, head: Buffer): void;
  /** Ends what goes on by itself; the database may be closed then. */
  close(): void;
}

export function createService({ pages, ...basis }: ServiceOptions): Service {
  const parts = createParts(basis);
  const { clock, faults, rows, settings, tokens } = parts;
  const requests = new RequestChannel(async (request, page) =>
    workFor(await page.obstacleToComputers(), () => app.fetch(request)),
  );
  const sockets = new WebSockets(parts, [
    new SyncConnections(parts),
    new MuxSockets(parts, requests),
    new ComputerSockets(parts),
    new ScreenSockets(parts),
  ]);
  new RowPushes(parts);
  notifyOnReturn(parts);
  parts.appCatalog.start();
  // From here on the order matters. First all files lie in their places, and rows know these. Then all computers count as offline, and those
  // that the service runs as online again. Turns, clones and apps go on last, as they need both: `LeftFiles` hears what
  // they delete, and `checkouts` has removed the locks that a killed git has left.
  correctPlaces(parts);
  parts.containers.addMissing();
  parts.bookmarkRoots.addMissing();
  moveOldFiles(parts);
  parts.connectedComputers.start();
  parts.hostedComputers.start();
  parts.cloudComputers.start();
  parts.computerUpdates.start();
  parts.liveDesktops.start();
  new LeftComputers(parts).removeAll();
  parts.historyImports.start();
  const leftFiles = new LeftFiles(parts);
  const leftRows = new LeftRows(parts);
  const automationRuns = new AutomationRuns(parts);
  const chat = startChat(parts, automationRuns);
  automationRuns.start(chat.conversations);
  parts.checkouts.start();
  parts.clones.start();
  parts.databases.start();
  const endApps = startApps(parts, chat.rows);
  const proxies = new ManagedProxies(parts);
  proxies.correctRows();
  parts.appDomains.correctRows();
  const stopRemovals = hourly(clock, [
    () => parts.driveItems.removeExpired(),
    () => parts.trash.removeExpired(),
    () => parts.deviceTrash.removeExpired(),
    () => parts.members.removeExpired(),
    () => parts.databases.removeExpired(),
    () => chat.rows.deletedThreads.removeExpired(),
    inPortions(() => chat.changes.removeExpired()),
    inPortions(() => new ToolResults(basis.database).removeExpired(clock.now())),
    inPortions(() => leftFiles.removeExpired()),
    inPortions(() => leftRows.removeExpired()),
    () => parts.streams.removeUnused(),
    () => forgetAnswers(parts),
    // Else the first question after a while would halt the service for all that was written since.
    () => chat.search.catchUp(),
    () => parts.appRuns.removeExpired(),
  ]);
  if (settings.syncDelayMs > 0) {
    faults.set({ method: "GET", path: connectionPath, delayMs: settings.syncDelayMs });
    faults.set({ method: "POST", path: "/sync", delayMs: settings.syncDelayMs });
  }

  const app = new Hono<ServiceEnv>();
  parts.userRequests.answer = (request) => app.fetch(request);
  const fileHosts = fileHostApp(parts);
  const previews = previewHostApp(parts);
  const releasedApps = appHost(parts);
  const installedApps = installedAppHost(parts);
  const messenger = messengerHost(parts);
  const sites = webSites(parts);
  const hosts = [app, fileHosts, previews, installedApps, messenger, ...new Set(sites.values())];
  for (const answering of hosts) {
    answering.notFound(missingAnswer);
    answering.onError((error, c) => {
      if (error instanceof Refusal) {
        return errorAnswer(c, error.status, error.message, error.details);
      }
      const time = new Date(clock.now()).toISOString();
      // Never the query: it may hold a token.
      console.error(`${time} ${c.req.method} ${c.req.path} failed: ${error.stack}`);
      return errorAnswer(c, 500, failureText(error));
    });
  }
  /** What answers under a name of its own. */
  const hostOf = (name: string): Hono<ServiceEnv> | undefined => {
    const site = sites.get(localName(name));
    if (site) return site;
    if (previewHostName(name)) return previews;
    if (installedAppId(name)) return installedApps;
    // The client hands it who its users are, so no app may have its place.
    if (messengerHostName.test(name)) return messenger;
    if (parts.publishedApps.isHostOfApp(name)) return releasedApps;
    return fileHostName(name) ? fileHosts : undefined;
  };
  const refuseStrangers = async ({ env }: Context<ServiceEnv>) => {
    const obstacle = await obstacleToRequest(settings.people, env?.incoming);
    if (obstacle) throw new Refusal(403, obstacle);
  };
  app.use(async (c, next) => {
    const host = hostOf(c.req.header("Host") ?? "");
    if (!host) return next();
    await refuseStrangers(c);
    return host.fetch(c.req.raw, c.env);
  });
  // Anybody may send there, from anywhere and in any form.
  app.route(webhooksPath, webhookHost(parts));
  app.use(async (c, next) => {
    await refuseStrangers(c);
    return next();
  });
  app.use(async ({ env, req }, next) => {
    // Without a connection of its own it came on a socket, whose page is known.
    if (!env?.incoming || req.method === "GET") return next();
    return workFor(await obstacleToComputers(settings.computers, env.incoming), next);
  });
  app.use(refuseAgents);
  app.use(refuseForeignFrames(settings.samplesUrl));
  app.use(allowPageOrigins(settings.pageOrigins));
  app.use(limitApiKeys(parts));
  app.use(limitBodies(tokens, settings));
  app.use("/chat/*", watchRefusals(tokens, chat.admission));
  app.use(withFaults(faults));
  app.route("/dev", devRoutes(parts));
  app.route("/fake-providers", fakeProviderRoutes(parts));
  app.route("/git", codeHostRoutes(parts));
  app.route("/auth", signInRoutes(parts));
  app.route("/auth", providerRoutes(parts));
  app.route("/account", accountRoutes(parts));
  app.route("/chat/models", modelRoutes(parts));
  app.route("/chat", chatRoutes(parts, chat));
  app.route("/", threadRoutes(parts, chat));
  app.route("/", catalogRoutes(parts));
  app.route("/apps", appRoutes(parts));
  app.route("/apps", releaseRoutes(parts));
  app.route("/apps", webhookAddressRoute(parts));
  app.route("/spaces", appStartRoute(parts));
  app.route("/spaces", spaceRoutes(parts));
  app.route("/spaces", memberRoutes(parts));
  app.route("/invitations", invitationRoutes(parts));
  app.route("/spaces", threadFileRoutes(parts));
  app.route("/spaces", broadcastRoutes(parts));
  app.route("/spaces", fileRoutes(parts));
  app.route("/spaces", entryRoutes(parts));
  app.route("/spaces", driveRoutes(parts));
  app.route("/spaces", fileHostTokenRoute(parts));
  app.route("/spaces", changeRoutes(parts));
  app.route("/spaces", connectingRoutes(parts));
  app.route("/spaces", checkoutRoutes(parts));
  app.route("/spaces", liveSessionRoutes(parts));
  app.route("/spaces", computerRoutes(parts));
  app.route("/spaces", lifecycleRoutes(parts));
  app.route("/spaces", maintenanceRoutes(parts));
  app.route("/spaces", rpcRoute(parts));
  app.route("/spaces", browserRoutes(parts, proxies));
  app.route("/spaces", browserImportRoutes(parts));
  app.route("/spaces", secretRoutes(parts));
  app.route("/api-keys", apiKeyRoutes(parts));
  app.route("/spaces", databaseRoutes(parts));
  app.route("/database-changes", databaseChangesPage());
  app.route("/extension-pair", pairingPage(parts));
  app.route("/install", installRoutes(parts));
  app.route("/updates", updateFeed(parts));
  app.route("/adblock", filterList());
  app.route("/messaging", messagingRoutes(parts));
  app.route("/", chatAppRoutes(parts));
  app.route("/", connectionRoutes(parts));
  app.route("/automations", automationRoutes(parts));
  app.route("/preview", previewSecretRoutes(parts));
  app.route("/samples", sampleRoutes(parts));
  app.route("/support", supportRoutes(parts));
  app.route(
    "/sync",
    syncRoutes(parts, [
      chat.uploadRules,
      new AutomationUploads(parts),
      parts.browserHistory,
      listedChoices,
      new DeviceUploads(parts.devices),
      new SessionRemovals(parts),
      new SkillUploads(parts),
    ]),
  );
  app.route("/transcribe", transcriptionRoutes(parts));
  if (pages) app.get("*", pages);

  return {
    app,
    rows,
    noteConnection: (socket) => void obstacleToConnection(settings.people, socket),
    upgrade: (request, socket, head) => sockets.upgrade(request, socket, head),
    close() {
      endApps();
      parts.turns.close();
      automationRuns.close();
      parts.hostedComputers.close();
      sockets.close();
      chat.timers.close();
      stopRemovals();
      parts.clones.close();
      parts.databases.close();
      parts.checkouts.close();
      parts.folderWatches.close();
    },
  };
}

/** What its users can mend names itself; all else is for the log. */
function failureText(error: Error): string {
  if (isDiskFull(error)) return fullDiskText;
  const { code } = error as NodeJS.ErrnoException;
  if (code === "EACCES" || code === "EPERM" || code === "EROFS") {
    return "The service is not allowed to write there.";
  }
  return "The service failed; its log says why.";
}
