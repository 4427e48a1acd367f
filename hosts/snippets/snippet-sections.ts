import type { Snippet, SnippetGroup } from '#core/snippets/snippet-records.ts';
import type { Section } from '#ui/section-list/section.ts';

/**
 * The snippets that the text is found in, group by group; both keep the order of the store. The id is the group's, and
 * empty for snippets in no group, and for those whose group is gone.
 */
export function snippetSections(
  snippets: readonly Snippet[],
  groups: readonly SnippetGroup[],
  text: string,
  ungrouped: string,
): Section<Snippet>[] {
  const wanted = text.trim().toLowerCase();
  const names = new Map(groups.map(({ id, name }) => [id, name]));
  const sections = new Map<string, { id: string; caption: string; items: Snippet[] }>();
  for (const snippet of snippets) {
    const groupId = names.has(snippet.groupId) ? snippet.groupId : '';
    const caption = names.get(groupId) ?? ungrouped;
    const texts = [snippet.name, snippet.content, caption];
    if (!texts.some((part) => part.toLowerCase().includes(wanted))) continue;
    const section = sections.get(groupId) ?? { id: groupId, caption, items: [] };
    section.items.push(snippet);
    sections.set(groupId, section);
  }
  return [...sections.values()];
}
