import { formatMoment } from '#core/localization/format-moment.ts';
import { i18n } from '#core/localization/i18n.ts';
import { stateLabel } from '#tools/panel/state-label.ts';
import type { Fact } from '#tools/sheet/fact-list.tsx';
import { containerName, type DockerItem, runningText } from './docker-item.ts';

type FactName =
  | 'id'
  | 'status'
  | 'running'
  | 'containers'
  | 'image'
  | 'createdAt'
  | 'ports'
  | 'networks'
  | 'composeProject'
  | 'composeService'
  | 'workingDirectory'
  | 'configFiles'
  | 'repository'
  | 'tag'
  | 'size'
  | 'inUse'
  | 'driver'
  | 'scope'
  | 'mountpoint'
  | 'internal';

export function dockerFacts(item: DockerItem): Fact[] {
  const fact = (name: FactName, value: Fact[1]): Fact => [i18n.t(`tools:docker.details.${name}`), value];
  const answer = (isSo: boolean) => i18n.t(`tools:docker.details.${isSo ? 'yes' : 'no'}`);
  switch (item.kind) {
    case 'project': {
      const { status, workingDir, configFiles } = item.project;
      return [
        fact('status', stateLabel(status)),
        fact('running', runningText(item.project)),
        fact('workingDirectory', workingDir),
        fact('configFiles', configFiles.join(', ')),
      ];
    }
    case 'service': {
      const { status, containers } = item.service;
      const images = new Set(containers.map(({ image }) => image));
      return [
        fact('status', stateLabel(status)),
        fact('running', runningText(item.service)),
        fact('containers', containers.map(containerName).join(', ')),
        fact('image', [...images].filter(Boolean).join(', ')),
      ];
    }
    case 'container': {
      const { id, state, image, createdAt, ports, networks, composeProject, composeService } = item.container;
      return [
        fact('id', id),
        fact('status', stateLabel(state)),
        fact('image', image),
        fact('createdAt', formatMoment(createdAt)),
        fact('ports', ports),
        fact('networks', networks.join(', ')),
        fact('composeProject', composeProject),
        fact('composeService', composeService),
      ];
    }
    case 'image': {
      const { id, repository, tag, size, createdAt, usedBy } = item.image;
      return [
        fact('id', id),
        fact('repository', repository),
        fact('tag', tag),
        fact('size', size),
        fact('createdAt', formatMoment(createdAt)),
        fact('inUse', answer(usedBy.length > 0)),
      ];
    }
    case 'volume': {
      const { driver, scope, mountpoint, size, inUse } = item.volume;
      return [
        fact('driver', driver),
        fact('scope', scope),
        fact('mountpoint', mountpoint),
        fact('size', size),
        fact('inUse', answer(inUse)),
      ];
    }
    case 'network': {
      const { id, driver, scope, internal } = item.network;
      return [
        fact('id', id),
        fact('driver', driver),
        fact('scope', scope),
        fact('internal', answer(internal)),
      ];
    }
  }
}
