import type english from './en-US.json';
import texts from './zh-CN.json' with { type: 'json' };

/** The same texts. Chinese has no forms for one and for others. */
type Translated<Group> = {
  [Name in keyof Group as WithoutForm<Name>]: Group[Name] extends string ? string : Translated<Group[Name]>;
};

type WithoutForm<Name> = Name extends `${string}_one`
  ? never
  : Name extends `${infer Base}_other`
    ? Base
    : Name;

export default texts satisfies Translated<typeof english>;
