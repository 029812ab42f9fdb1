/** Runs in a window's page. It tells how the program stands, and nothing by which somebody could sign in. */
export const STATE_SCRIPT = `(() => {
  const runtime = window.__TOVANE_RUNTIME__;
  if (!runtime) return null;
  const { session = {}, syncStatus = {}, space = {}, computer = {}, auth } = runtime;
  const pick = (store, ...names) => Object.fromEntries(names.map((name) => [name, store[name]]));
  return {
    session: {
      activeSessionType: session.activeSession?.type ?? null,
      ...pick(session, "isLoggedIn", "isLoggedInAsUser", "isLoggedInAsComputer"),
      ...pick(session, "hasActiveSession", "isLoading"),
    },
    sync: {
      ...pick(syncStatus, "connected", "connecting", "localReady", "hasSynced"),
      ...pick(syncStatus, "pendingUploadCount"),
      downloadError: syncStatus.downloadError?.message ?? null,
    },
    space: {
      ...pick(space, "currentSpaceId"),
      spacesCount: space.spaces?.length ?? 0,
      ...pick(space, "spacesReady"),
    },
    computer: {
      ...pick(computer, "status", "deviceComputerId", "hasMachineToken"),
      ...pick(computer, "desktopConnectedToLocalDaemon"),
    },
    auth: { hasToken: Boolean(auth?.getAuthToken()) },
  };
})()`;
