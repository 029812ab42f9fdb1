import { action, observable } from "mobx";
import type { RuntimeModule } from "../stores/runtime-module.ts";

export type ToastType = "info" | "success" | "error" | "undo";

export interface ToastAction {
  id: string;
  label: string;
  primary?: boolean;
  onClick?: () => void;
  /** Text that the button copies. */
  copyText?: string;
}

export interface ToastMessage {
  id: string;
  message: string;
  type: ToastType;
  /** Milliseconds until it goes by itself; it stays unless this is a finite number above 0. */
  duration: number;
  title?: string;
  description?: string;
  onUndo?: () => void;
  actions?: ToastAction[];
  /** Its buttons do what those of others that say the same don't, so it takes no other's place. */
  isOwnOffer?: boolean;
}

export type CustomToast = Pick<ToastMessage, "message"> & Partial<Omit<ToastMessage, "id">>;

export interface ToastRenderer {
  present(toast: ToastMessage): void;
  dismiss(id: string): void;
}

const shortMs = 3000;
/** An error has to be read, an undo offer to be reached. */
const longMs = 5000;

/** Shared by all stores of a page, so that an id names one toast for the life of the page. */
let lastToastNumber = 0;

/** The one entry for transient notices. */
export class ToastStore implements RuntimeModule {
  /** What is shown while no renderer is set. */
  readonly messages = observable.array<ToastMessage>([], { deep: false });
  private renderer: ToastRenderer | null = null;

  init() {}

  close() {}

  show(message: string, type: ToastType = "info", duration = shortMs): string {
    return this.custom({ message, type, duration });
  }

  success(message: string, duration?: number): string {
    return this.show(message, "success", duration);
  }

  error(message: string, duration = longMs): string {
    return this.show(message, "error", duration);
  }

  info(message: string, duration?: number): string {
    return this.show(message, "info", duration);
  }

  undo(message: string, onUndo: () => void, duration = longMs, description?: string): string {
    return this.custom({ message, description, type: "undo", duration, onUndo });
  }

  custom({ type = "info", duration = shortMs, ...toast }: CustomToast): string {
    lastToastNumber++;
    return this.present({ ...toast, id: `toast-${lastToastNumber}`, type, duration });
  }

  @action present(toast: ToastMessage): string {
    if (this.renderer) {
      this.renderer.present(toast);
      return toast.id;
    }
    this.messages.push(toast);
    if (Number.isFinite(toast.duration) && toast.duration > 0) {
      setTimeout(() => this.dismiss(toast.id), toast.duration);
    }
    return toast.id;
  }

  @action dismiss(id: string) {
    this.renderer?.dismiss(id);
    this.messages.replace(this.messages.filter((toast) => toast.id !== id));
  }

  @action clear() {
    this.messages.clear();
  }

  /** Hands every later toast to the renderer; the store then keeps none itself. */
  setRenderer(renderer: ToastRenderer | null) {
    this.renderer = renderer;
  }
}
