import { type ComponentType, type FunctionComponent, useState } from "react";
import { fetchCode, type MissingCodeError } from "#shared/runtime/ground/page/fetch-code.ts";
import { MissingCodeNote } from "./missing-code-note.tsx";
import { useLoadUntilThere } from "./use-load-until-there.ts";

/**
 * A view whose code is fetched when it is first drawn; until then it draws nothing, unless told what. React's `lazy`
 * would hold the view back for 300 ms, however soon the code is there, and never asks twice.
 */
export function onDemand<Props extends object>(
  load: () => Promise<ComponentType<Props>>,
  /** Answers whether the page can go on without the view while its code does not arrive. Else a note stands there. */
  doWithout = () => false,
  /** Stands there meanwhile. */
  Waiting?: FunctionComponent,
): FunctionComponent<Props> {
  let loaded: ComponentType<Props> | null = null;

  return function OnDemand(props: Props) {
    const [View, setView] = useState(() => loaded);
    const [failure, setFailure] = useState<MissingCodeError | null>(null);

    useLoadUntilThere(!View, () =>
      fetchCode(load).then(
        (view) => {
          loaded = view;
          setView(() => view);
        },
        (error: MissingCodeError) => setFailure(doWithout() ? null : error),
      ),
    );

    if (View) return <View {...props} />;
    if (failure) return <MissingCodeNote remedy={failure.remedy} />;
    return Waiting && <Waiting />;
  };
}
