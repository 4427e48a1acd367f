import type texts from './texts/en-US.json';

type Texts = typeof texts;

export type Namespace = keyof Texts;

/** The texts of one namespace: `form.modes.direct`, and `counts.host` for a text with a form for one and one for others. */
export type TextPath<Name extends Namespace> = {
  [Each in Name]: WithoutPlural<LeafPath<Texts[Each]>>;
}[Name];

/** Any text: `common:actions.cancel`. A misspelt one doesn't compile. */
export type TextKey = { [Name in Namespace]: `${Name}:${TextPath<Name>}` }[Namespace];

type LeafPath<Group> = {
  [Name in keyof Group & string]: Group[Name] extends string ? Name : `${Name}.${LeafPath<Group[Name]>}`;
}[keyof Group & string];

type WithoutPlural<Path extends string> = Path extends `${infer Singular}_one`
  ? Singular
  : Path extends `${string}_other`
    ? never
    : Path;
