import type { SystemdService } from '#contract/ssh/systemd.ts';
import { i18n } from '#core/localization/i18n.ts';
import type { Section } from '#ui/section-list/section.ts';
import { hasFailed } from './service-texts.ts';

export type ServiceFilter = 'all' | 'running' | 'stopped' | 'failed';

const matches: Record<ServiceFilter, (service: SystemdService) => boolean> = {
  all: () => true,
  running: ({ activeState }) => activeState === 'active',
  stopped: (service) => service.activeState !== 'active' && !hasFailed(service),
  failed: hasFailed,
};

/** What people have set up themselves stands before what came with the system. */
export function serviceSections(
  services: readonly SystemdService[],
  filter: ServiceFilter,
): Section<SystemdService>[] {
  const shown = services.filter(matches[filter]);
  if (shown.length === 0) return [];
  const { compare } = new Intl.Collator(i18n.language);
  const of = (origin: SystemdService['origin']) =>
    shown.filter((service) => service.origin === origin).sort((one, other) => compare(one.name, other.name));
  return [
    { id: 'custom', title: i18n.t('tools:systemd.customServices'), items: of('custom') },
    { id: 'system', title: i18n.t('tools:systemd.systemServices'), items: of('system') },
  ];
}
