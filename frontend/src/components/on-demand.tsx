import { type ComponentType, type FunctionComponent, useEffect, useState } from "react";
import { ReconnectBackoff } from "#shared/runtime/realtime/reconnect-backoff.ts";
import { toError } from "#shared/to-error.ts";

/**
 * A view whose code is fetched when it is first drawn; until then it draws nothing. React's `lazy`
 * would hold the view back for 300 ms, however soon the code is there.
 */
export function onDemand<Props extends object>(
  load: () => Promise<ComponentType<Props>>,
  /** Answers whether the page can go on without the view, when its code does not arrive. It then asks again. */
  doWithout = () => false,
): FunctionComponent<Props> {
  let loaded: ComponentType<Props> | null = null;

  // biome-ignore lint/correctness/noComponentHookFactories: runs at the top of modules only
  return function OnDemand(props: Props) {
    const [View, setView] = useState(() => loaded);
    const [error, setError] = useState<Error | null>(null);

    useEffect(() => {
      if (View) return;
      const backoff = new ReconnectBackoff({ maxDelay: 10_000 });
      let isWanted = true;
      const fetchView = () =>
        load().then(
          (view) => {
            loaded = view;
            setView(() => view);
          },
          (reason) => {
            if (!doWithout()) setError(toError(reason));
            else if (isWanted) backoff.schedule(fetchView);
          },
        );
      void fetchView();
      return () => {
        isWanted = false;
        backoff.cancel();
      };
    }, [View]);

    if (error) throw error;
    return View && <View {...props} />;
  };
}
