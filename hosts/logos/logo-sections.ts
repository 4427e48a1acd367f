import type { TextPath } from '#core/localization/text-key.ts';
import { builtinHostLogoOptions, type HostLogoCategory } from './host-logo-catalog.ts';

export interface LogoOption {
  /** As a host stores it. */
  value: string;
  /** Null for the letter of the host's name, which has a label in the user's language. */
  label: string | null;
  searchText: string;
}

export interface LogoOptionSection {
  title: TextPath<'hosts'>;
  options: readonly LogoOption[];
}

const categories: HostLogoCategory[] = ['system', 'cloud', 'device'];

const builtinSections = categories.map(
  (category): LogoOptionSection => ({
    title: `form.logoPicker.sections.${category}`,
    options: builtinHostLogoOptions
      .filter((option) => option.category === category)
      .map(({ key, label, aliases }) => ({
        value: key,
        label,
        searchText: [key, label, ...aliases].join(' ').toLowerCase(),
      })),
  }),
);

/** Every logo that the query fits; sections without any are left out. */
export function findLogoSections(
  customNames: readonly string[],
  initialLabel: string,
  query: string,
): LogoOptionSection[] {
  const initial = { value: '', label: null, searchText: `${initialLabel} initial`.toLowerCase() };
  const custom = customNames.map((name) => ({
    value: `custom/${name}`,
    label: name.replace(/\.[^.]*$/, ''),
    searchText: name.toLowerCase(),
  }));
  const wanted = query.trim().toLowerCase();
  const sections: LogoOptionSection[] = [
    { title: 'form.logoPicker.sections.initial', options: [initial] },
    ...builtinSections,
    { title: 'form.logoPicker.sections.custom', options: custom },
  ];
  return sections
    .map(({ title, options }) => ({
      title,
      options: options.filter(({ searchText }) => searchText.includes(wanted)),
    }))
    .filter(({ options }) => options.length > 0);
}
