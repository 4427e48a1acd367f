import { flattenHostGroupsToArray, type HostGroup } from '#core/hosts/host-group-tree.ts';
import type { HostSummary } from '#core/hosts/host-summaries.host.ts';
import { createHostSearch } from '#hosts/host-search.ts';
import type { Section } from '#ui/section-list/section.ts';

/** A host, or a whole group, that a user can pick. */
export type HostPickerTarget = {
  /** Unique in its list. */
  key: string;
  label: string;
  /** The second line of a group's row; the search looks into it for hosts too. */
  detail: string;
} & (
  | { kind: 'group' }
  | {
      kind: 'host';
      host: HostSummary;
      /** Empty: in no group. */
      groupPath: string;
      /** In place of user name, address and port. */
      connectionLabel?: string;
    }
);

export function buildLocalHostPickerTargets(
  hosts: readonly HostSummary[],
  hostGroups: readonly HostGroup[],
): HostPickerTarget[] {
  const paths = new Map(flattenHostGroupsToArray(hostGroups).map(({ group, path }) => [group.id, path]));
  return hosts.map((host) => ({
    kind: 'host',
    key: host.id,
    label: hostLabel(host),
    detail: joined(
      ' · ',
      `${host.username ? `${host.username}@` : ''}${host.address}:${host.port}`,
      host.remark,
    ),
    host,
    groupPath: paths.get(host.groupId) ?? '',
  }));
}

export const hostLabel = ({ name, address, id }: HostSummary): string => name.trim() || address.trim() || id;

/** Leaves out what is missing or blank. */
export const joined = (separator: string, ...texts: (string | undefined)[]): string =>
  texts
    .map((text) => text?.trim())
    .filter(Boolean)
    .join(separator);

interface SectionTitles {
  groups: string;
  ungrouped: string;
}

/** The groups first, then the hosts by the path of their group, in the order in which the paths come. */
export function hostPickerSections<Target extends HostPickerTarget>(
  targets: readonly Target[],
  query: string,
  titles: SectionTitles,
): Section<Target>[] {
  const sections = new Map<string, Target[]>();
  for (const target of search(targets, query)) {
    const id = sectionId(target);
    const section = sections.get(id);
    if (section) section.push(target);
    else sections.set(id, [target]);
  }
  const title = (id: string) =>
    ({ [groupsSection]: titles.groups, [ungroupedSection]: titles.ungrouped })[id] ?? id.slice(1);
  return [...sections]
    .map(([id, items]) => ({ id, title: title(id), items }))
    .sort((one, other) => Number(other.id === groupsSection) - Number(one.id === groupsSection));
}

// The sections of groups begin with a slash, so none can have one of these ids.
const groupsSection = 'groups';
const ungroupedSection = 'ungrouped';

function sectionId(target: HostPickerTarget): string {
  if (target.kind === 'group') return groupsSection;
  return target.groupPath ? `/${target.groupPath}` : ungroupedSection;
}

const search = createHostSearch((target: HostPickerTarget) => {
  const { label, detail } = target;
  if (target.kind === 'group') return [label, detail];
  const { customId, address, username, remark } = target.host;
  return [label, detail, customId, address, username, remark, target.groupPath];
});
