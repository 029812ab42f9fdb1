type Decorator = (value: unknown, context: object) => unknown;

interface Accessor {
  get(): unknown;
  set(value: unknown): void;
  init(this: object, value: unknown): void;
}

/** Runs as a new object gets its fields: with the first values of accessors, and once without any for all else. */
type Start = (object: object, values?: Record<string, unknown>) => void;

/**
 * Applies the decorators of a class, by the names of its members. The build writes the calls
 * (`scripts/vite/decorators.ts`). This serves MobX, which keeps the value of an accessor itself.
 */
export function decorate(
  { prototype }: { prototype: object },
  decorators: Record<string, Decorator>,
): Start {
  const accessors: Record<string, Accessor> = {};
  const initializers: (() => void)[] = [];
  const addInitializer = (run: () => void) => void initializers.push(run);

  for (const [name, decorator] of Object.entries(decorators)) {
    const apply = (kind: string, value: unknown) =>
      decorator(value, { kind, name, addInitializer });
    const member = Object.getOwnPropertyDescriptor(prototype, name);
    if (member?.get) member.get = apply("getter", member.get) as Accessor["get"];
    else if (member) member.value = apply("method", member.value);
    else accessors[name] = apply("accessor", { get() {} }) as Accessor;
    const { get, set } = accessors[name] ?? {};
    Object.defineProperty(prototype, name, member ?? { get, set, configurable: true });
  }

  return (object, values) => {
    if (!values) for (const run of initializers) run.call(object);
    for (const name in values) accessors[name]?.init.call(object, values[name]);
  };
}
