interface Destroyable {
  isDestroyed(): boolean;
}

const worksWhenDestroyed = new Set([
  "constructor",
  "isDestroyed",
  "destroy",
  "send",
  "fire",
  "on",
  "end",
]);

/** Makes the methods of a class throw on an object that is destroyed; `#private` ones still work. */
export function throwWhenDestroyed<Type extends Destroyable>(type: { prototype: Type }) {
  for (const [name, { value }] of Object.entries(
    Object.getOwnPropertyDescriptors(type.prototype),
  )) {
    if (typeof value !== "function" || worksWhenDestroyed.has(name)) continue;
    const method = function (this: Type, ...args: unknown[]) {
      if (this.isDestroyed()) throw new Error(`${name}: it is destroyed.`);
      return value.apply(this, args);
    };
    Object.defineProperty(type.prototype, name, { value: method });
  }
}
