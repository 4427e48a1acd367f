/*
 * Lets the model look through the user's hosts by words, by group or by both. Preparing a call
 * tidies the arguments and fixes them in the step. Running it filters the map, cuts the list and
 * writes it as JSON. The map is read only then, so a host put into it after the preparing is found
 * too.
 */
import type { AIGlobalHost } from '#contract/ssh/agent.ts';
import { risk } from '#modules/velmora-ssh/agent/approval/risk.ts';
import { hideSecrets } from './hide-secrets.ts';
import { explanation } from './on-host.ts';
import type { Tool } from './tool.ts';

const most = 50;
/** A model could look for thousands of words in thousands of hosts. */
const longestKeyword = 200;

export function createSearchHosts(hosts: ReadonlyMap<string, AIGlobalHost>): Tool {
  return {
    name: 'search_hosts',
    description: `Finds hosts of the user's library by words of their name, address, group or remark, or all hosts of a group. Gives at most ${most}; without arguments the first of all.`,
    parameters: {
      type: 'object',
      properties: { keyword: { type: 'string' }, groupId: { type: 'string' }, explanation },
    },
    prepare(input) {
      const keyword = input.optionalText('keyword')?.trim().slice(0, longestKeyword);
      const groupId = input.optionalText('groupId')?.trim();
      // What is blank after trimming is left out, so a keyword of spaces counts as none.
      return {
        arguments: { ...(keyword && { keyword }), ...(groupId && { groupId }) },
        risk: risk('reads'),
        run() {
          // "Web  DB" becomes "web" and "db". Both must occur, in any order and perhaps in
          // different fields. Without a keyword the list is empty, and `every` holds for each
          // host.
          const words = (keyword ?? '').toLowerCase().split(/\s+/).filter(Boolean);
          const found = [...hosts.values()].filter((host) => {
            const text = searchable(host);
            return (
              (!groupId || host.groupIds.includes(groupId)) && words.every((word) => text.includes(word))
            );
          });
          const shown = found.slice(0, most).map(describeHost);
          // With 120 hosts found, `total` says 120 while 50 are listed, which tells the model to
          // narrow its search.
          return { output: JSON.stringify({ total: found.length, hosts: shown }, null, 1) };
        },
      };
    },
  };
}

/**
 * Fields that are undefined join as nothing. The space between fields keeps a word from matching
 * across two of them.
 */
const searchable = ({ id, name, address, customId, searchText, remark }: AIGlobalHost): string =>
  [id, name, address, customId, searchText, remark].join(' ').toLowerCase();

export const describeHost = (host: AIGlobalHost) => ({
  hostId: host.id,
  name: host.name,
  address: `${host.address}:${host.port}`,
  ...(host.searchText && { group: host.searchText }),
  ...(host.customId && { customId: host.customId }),
  // In JSON it would be one line, in which fewer of them can be told.
  ...(host.remark && { remark: hideSecrets(host.remark) }),
  ...(host.restrictedShell && { access: 'shell_io only' }),
});
