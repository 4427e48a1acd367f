import type { Snippet, SnippetGroup } from '#core/snippets/snippet-records.ts';

export interface SnippetSection {
  /** Empty for snippets in no group, and for those whose group is gone. */
  groupId: string;
  groupName: string;
  snippets: Snippet[];
}

/** The snippets that the text is found in, group by group; both keep the order of the store. */
export function snippetSections(
  snippets: readonly Snippet[],
  groups: readonly SnippetGroup[],
  text: string,
  ungrouped: string,
): SnippetSection[] {
  const wanted = text.trim().toLowerCase();
  const names = new Map(groups.map(({ id, name }) => [id, name]));
  const sections = new Map<string, SnippetSection>();
  for (const snippet of snippets) {
    const groupId = names.has(snippet.groupId) ? snippet.groupId : '';
    const groupName = names.get(groupId) ?? ungrouped;
    const texts = [snippet.name, snippet.content, groupName];
    if (!texts.some((part) => part.toLowerCase().includes(wanted))) continue;
    const section = sections.get(groupId) ?? { groupId, groupName, snippets: [] };
    section.snippets.push(snippet);
    sections.set(groupId, section);
  }
  return [...sections.values()];
}
