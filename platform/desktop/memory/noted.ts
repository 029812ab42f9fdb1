import type { Emitter } from "../contract.ts";
import { Listeners } from "../listeners.ts";

/** A call that the shell made on an object of the twin. */
export interface Call {
  target: object;
  name: string;
  args: unknown[];
}

const neverNoted = new Set(["constructor", "fire", "follow"]);
const worksWhenGone = new Set(["isDestroyed", "destroy", "send", "on"]);

/**
 * An object of the twin. Calls of its methods are noted, and throw once it is gone. Steps of the
 * twin's own are `#private`, which keeps them out.
 */
export abstract class Noted {
  protected isGone = false;

  constructor(calls: Call[]) {
    for (const [name, method] of methodsOf(this)) {
      const noteAndCall = (...args: unknown[]) => {
        if (this.isGone && !worksWhenGone.has(name)) throw new Error(`${name}: it is destroyed.`);
        calls.push({ target: this, name, args });
        return method.apply(this, args);
      };
      Object.defineProperty(this, name, { value: noteAndCall, configurable: true, writable: true });
    }
  }
}

/** A noted object that has events too. */
export abstract class NotedEmitter<Events extends Record<keyof Events, unknown[]>>
  extends Noted
  implements Emitter<Events>
{
  private readonly listeners = new Listeners<Events>();

  on<Name extends keyof Events>(name: Name, listener: (...values: Events[Name]) => void) {
    return this.listeners.add(name, listener);
  }

  fire<Name extends keyof Events>(name: Name, ...values: Events[Name]) {
    this.listeners.emit(name, ...values);
  }

  /** Keeps the twin's state in step with an event, whoever fires it, before others hear of it. */
  follow<Name extends keyof Events>(name: Name, step: (...values: Events[Name]) => void) {
    this.listeners.add(name, step);
  }
}

type Method = (...args: unknown[]) => unknown;

function methodsOf(object: Noted): Map<string, Method> {
  const methods = new Map<string, Method>();
  let prototype = Object.getPrototypeOf(object);
  for (; prototype !== Noted.prototype; prototype = Object.getPrototypeOf(prototype)) {
    for (const [name, { value }] of Object.entries(Object.getOwnPropertyDescriptors(prototype))) {
      const isMethod = typeof value === "function" && !neverNoted.has(name);
      if (isMethod && !methods.has(name)) methods.set(name, value);
    }
  }
  return methods;
}
