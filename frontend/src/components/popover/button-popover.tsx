import { Slot } from "radix-ui/slot";
import {
  type ComponentProps,
  createContext,
  type ReactNode,
  type RefObject,
  use,
  useRef,
} from "react";
import { onDemand } from "../on-demand.tsx";

// What places a floating part comes with the first one that opens.
const Surface = onDemand(
  async () => (await import("./button-popover-surface.tsx")).ButtonPopoverSurface,
);

export interface ButtonPopoverState {
  open: boolean;
  onOpenChange(open: boolean): void;
  button: RefObject<HTMLElement | null>;
}

const State = createContext<ButtonPopoverState>({
  open: false,
  onOpenChange() {},
  button: { current: null },
});

interface ButtonPopoverProps extends Omit<ButtonPopoverState, "button"> {
  children: ReactNode;
}

/** Ties a `PopoverButton` to the `ButtonPopoverContent` that it opens in the page itself. */
export function ButtonPopover({ open, onOpenChange, children }: ButtonPopoverProps) {
  const button = useRef<HTMLElement>(null);
  return <State value={{ open, onOpenChange, button }}>{children}</State>;
}

/** Makes its one child the button of the popover. A click whose default is prevented opens nothing. */
export function PopoverButton({ children, ...rest }: ComponentProps<typeof Slot>) {
  const { open, onOpenChange, button } = use(State);
  return (
    <Slot
      ref={button}
      aria-haspopup="dialog"
      aria-expanded={open}
      onClick={(event) => event.defaultPrevented || onOpenChange(!open)}
    >
      <Slot {...rest}>{children}</Slot>
    </Slot>
  );
}

export function ButtonPopoverContent(props: Omit<ComponentProps<typeof Surface>, "state">) {
  const state = use(State);
  return state.open && <Surface {...props} state={state} />;
}
