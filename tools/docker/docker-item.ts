import type {
  DockerComposeProject,
  DockerComposeService,
  DockerContainer,
  DockerGroup,
  DockerImage,
  DockerNetwork,
  DockerOverview,
  DockerResourceKind,
  DockerVolume,
} from '#contract/ssh/docker.ts';
import { i18n } from '#core/localization/i18n.ts';
import type { Section } from '#ui/section-list/section.ts';

/** One thing of the server's Docker that the user can open. */
export type DockerItem =
  | { kind: 'project'; project: DockerComposeProject }
  | { kind: 'service'; project: DockerComposeProject; service: DockerComposeService }
  | { kind: 'container'; container: DockerContainer }
  | { kind: 'image'; image: DockerImage }
  | { kind: 'volume'; volume: DockerVolume }
  | { kind: 'network'; network: DockerNetwork };

export type DockerView = 'containers' | 'images' | 'volumes' | 'networks';

/** What the commands of Docker take. */
export interface DockerResource {
  kind: DockerResourceKind;
  id: string;
  title: string;
  /** Containers that have to be deleted first. */
  usedBy?: string[];
  /** Of what is deleted with it. */
  loss?: 'volumeLoss' | 'runningLoss';
}

const projectItems = (project: DockerComposeProject): DockerItem[] => [
  { kind: 'project', project },
  ...project.services.map((service) => ({ kind: 'service', project, service }) as const),
];
const containerItem = (container: DockerContainer): DockerItem => ({ kind: 'container', container });

/** In the order of the overview. */
export function dockerSections(overview: DockerOverview, view: DockerView): Section<DockerItem>[] {
  const { composeProjects, standaloneContainers, images, volumes, networks } = overview;
  if (view === 'containers') {
    return [
      {
        id: 'projects',
        title: i18n.t('tools:docker.composeProjects'),
        items: composeProjects.flatMap(projectItems),
        count: composeProjects.length,
        emptyText: i18n.t('tools:docker.emptyCompose'),
      },
      {
        id: 'standalone',
        title: i18n.t('tools:docker.standaloneContainers'),
        items: standaloneContainers.map(containerItem),
        emptyText: i18n.t('tools:docker.emptyStandalone'),
      },
    ];
  }
  const items: Record<typeof view, DockerItem[]> = {
    images: images.map((image) => ({ kind: 'image', image })),
    volumes: volumes.map((volume) => ({ kind: 'volume', volume })),
    networks: networks.map((network) => ({ kind: 'network', network })),
  };
  return [{ id: view, title: i18n.t(`tools:docker.views.${view}`), items: items[view] }];
}

/** Names the thing in every overview. */
export function dockerItemKey(item: DockerItem): string {
  const resource = resourceOf(item);
  if (resource) return `${item.kind} ${resource.id}`;
  const { project } = item as Extract<DockerItem, { kind: 'project' | 'service' }>;
  return JSON.stringify([item.kind, project.name, item.kind === 'service' && item.service.name]);
}

/** As it is now; null when it has gone. Containers of a project are found too. */
export function findDockerItem(overview: DockerOverview, key: string): DockerItem | null {
  const items = [
    ...(['containers', 'images', 'volumes', 'networks'] as const).flatMap((view) =>
      dockerSections(overview, view).flatMap((section) => section.items),
    ),
    ...overview.containers.map(containerItem),
  ];
  return items.find((item) => dockerItemKey(item) === key) ?? null;
}

/** Null for what only Compose knows. */
export function resourceOf(item: DockerItem): DockerResource | null {
  switch (item.kind) {
    case 'container':
      return {
        kind: item.kind,
        id: item.container.id,
        title: containerName(item.container),
        ...(item.container.state === 'running' && { loss: 'runningLoss' }),
      };
    case 'image': {
      const { id, repository, tag, usedBy } = item.image;
      const title = `${repository}:${tag}`;
      // One of several names can go at any time.
      return { kind: item.kind, id, title, usedBy: id === title ? [] : usedBy };
    }
    case 'volume':
      return { kind: item.kind, id: item.volume.name, title: item.volume.name, loss: 'volumeLoss' };
    case 'network':
      return { kind: item.kind, id: item.network.id, title: item.network.name };
    default:
      return null;
  }
}

export function titleOf(item: DockerItem): string {
  if (item.kind === 'project') return item.project.name;
  return item.kind === 'service' ? item.service.name : (resourceOf(item)?.title ?? '');
}

export const containerName = ({ name, id }: DockerContainer): string => name || id;

/** Docker's word for how it is; empty for what doesn't run. */
export function stateOf(item: DockerItem): string {
  if (item.kind === 'project') return item.project.status;
  if (item.kind === 'service') return item.service.status;
  return item.kind === 'container' ? item.container.state : '';
}

export const runningText = ({ runningCount: running, totalCount: total }: DockerGroup): string =>
  i18n.t('tools:docker.runningContainers', { running, total });
