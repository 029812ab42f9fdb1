/*
 * Shares one drive store with a React subtree through context, so that views need no prop for it.
 */
import { createContext, type ReactNode, use } from "react";
import type { AppRuntime } from "#shared/runtime/app-runtime.ts";

type DriveStore = AppRuntime["drive"];

const Context = createContext<DriveStore | null>(null);

/** Hands a drive's store to the views of its tree. */
export function DriveStoreProvider(props: { store: DriveStore; children: ReactNode }) {
  return <Context value={props.store}>{props.children}</Context>;
}

export function useDriveStore(): DriveStore {
  const store = use(Context);
  // The default is null, so a view outside the provider fails here.
  if (!store) throw new Error("useDriveStore requires DriveStoreProvider");
  return store;
}
