/*
 * Follows the session store and numbers terminals that share a name. A terminal that gets a host,
 * or one with another name, takes a free number, then those of different hosts are flagged in the
 * same store.
 */
import { reportError } from '#core/errors/report-error.ts';
import { hasNamesake } from '#core/hosts/has-namesake.ts';
import type { ManagedSSHSession } from './managed-session.ts';
import type { SessionStore } from './session-store.ts';

/** Gives each terminal what tells it from others of its name. It keeps that for life: no other one may be taken for it. */
export function nameTerminals(sessions: SessionStore): void {
  sessions.follow(({ now, before }) => {
    const name = nameOf(now);
    // The updates below leave the name as it is, so they end here instead of numbering the
    // terminal again.
    if (!now?.host || !name || name === nameOf(before)) return;
    const others = sessions.list().filter((each) => each.id !== now.id && nameOf(each) === name);
    const taken = new Set(others.map(({ number }) => number));
    // With 2 taken, a terminal that has 0 starts at 1 and gets it; the next one gets 3.
    let number = now.number || 1;
    while (taken.has(number)) number++;
    sessions.update(now.id, { number });

    const tellServer = (those: readonly ManagedSSHSession[]) => {
      for (const { id } of those) sessions.update(id, { hasNamesake: true });
    };
    const elsewhere = others.filter(({ hostId }) => hostId !== now.hostId);
    if (elsewhere.length > 0) tellServer([now, ...elsewhere]);
    else hasNamesake(now.host).then((isOneOfSeveral) => isOneOfSeveral && tellServer([now]), reportError);
  });
}

const nameOf = (session: ManagedSSHSession | null) =>
  session?.purpose === 'terminal' ? session.host?.name : undefined;
