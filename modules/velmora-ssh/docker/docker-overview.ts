import { requireModestJSON } from '#contract/foreign-json.ts';
import type {
  DockerContainer,
  DockerImage,
  DockerNetwork,
  DockerOverview,
  DockerStatus,
  DockerVolume,
} from '#contract/ssh/docker.ts';
import type { Connection } from '#modules/velmora-ssh/connection/connection.ts';
import { mapInTurns } from '#modules/velmora-ssh/in-turns.ts';
import type { CommandResult } from '#modules/velmora-ssh/run-command.ts';
import { runScript } from '#modules/velmora-ssh/run-script.ts';
import { composeProjects, type Labels } from './compose-projects.ts';

/** All that Docker knows, asked with some ten commands. */
export const readDocker = (connection: Connection): Promise<CommandResult> => runScript(connection, script);

/**
 * The same with the containers as they are now, for one command; for a second one when some have changed. Null when it
 * takes more: containers have come or gone, or Docker no longer answers.
 */
export async function readContainersAgain(
  connection: Connection,
  before: CommandResult,
): Promise<CommandResult | null> {
  const { stdout: listed, exitCode } = await runScript(connection, listing);
  if (exitCode !== 0) return null;
  const sections = before.stdout.split('\0');
  const kinds = new Map(
    (await readRows<ListedContainer>(sections[2])).map(({ id, status }) => [id, kindOf(status)]),
  );
  const containers = await readRows<ListedContainer>(listed);
  if (containers.length !== kinds.size || containers.some(({ id }) => !kinds.has(id))) return null;
  const changed = containers.filter(({ id, status }) => kinds.get(id) !== kindOf(status)).map(({ id }) => id);
  sections[2] = listed;
  if (changed.length > 0) {
    const inspected = await runScript(connection, `docker container inspect ${detailRows} -- "$@"`, changed);
    // The later row of a container counts.
    sections[3] = `${sections[3]}\n${inspected.stdout}`;
  }
  return { ...before, stdout: sections.join('\0') };
}

/** "Exited (1) 3 minutes ago" without its time. */
const kindOf = (status: string) => status.match(/^\w+|\([^()]*\)/g)?.join(' ');

export async function dockerOverview({ stdout, stderr, exitCode }: CommandResult): Promise<DockerOverview> {
  const [version = '', compose = '', listed, inspected, images, volumes, unusedVolumes = '', networks] =
    stdout.split('\0');
  const details = new Map((await readRows<ContainerDetail>(inspected)).map((detail) => [detail.id, detail]));
  const users = Map.groupBy(details.values(), ({ imageId }) => imageId);
  const unused = new Set(unusedVolumes.split('\n'));
  const labelsOf = (id: string) => details.get(id)?.labels ?? {};
  const containers = await mapInTurns(await readRows<ListedContainer>(listed), (container) =>
    describeContainer(container, details.get(container.id)),
  );
  containers.sort(by(({ name }) => name));
  return {
    status: await statusOf(version, compose.trim(), stderr, exitCode),
    composeProjects: await composeProjects(containers, labelsOf),
    standaloneContainers: containers.filter(({ composeProject }) => !composeProject),
    containers,
    images: describeImages(await readRows(images), users),
    volumes: (await readRows<DockerVolume>(volumes))
      // Docker would have to read all files for the size.
      .map((volume) => ({ ...volume, size: '', inUse: !unused.has(volume.name) }))
      .sort(by(({ name }) => name)),
    networks: (await readRows<DockerNetwork>(networks))
      .map((network) => ({ ...network, internal: String(network.internal) === 'true' }))
      .sort(by(({ name }) => name)),
    updatedAt: Date.now(),
  };
}

interface ListedContainer extends Pick<DockerContainer, 'id' | 'image' | 'status' | 'ports'> {
  createdAt: string;
  /** Separated by commas. */
  networks: string;
}

interface ContainerDetail {
  id: string;
  name: string;
  imageId: string;
  state: string;
  labels: Labels | null;
}

/** Docker writes each row as JSON with these names. */
const rows = (fields: Record<string, string>) =>
  `--format '{${Object.entries(fields).map(([name, field]) => `"${name}":{{json ${field}}}`)}}'`;

const containerRows = rows({
  id: '.ID',
  image: '.Image',
  status: '.Status',
  createdAt: '.CreatedAt',
  ports: '.Ports',
  networks: '.Networks',
});
const detailRows = rows({
  id: '.Id',
  name: '.Name',
  imageId: '.Image',
  state: '.State.Status',
  labels: '.Config.Labels',
});
const imageRows = rows({
  id: '.ID',
  repository: '.Repository',
  tag: '.Tag',
  size: '.Size',
  createdAt: '.CreatedAt',
});
const volumeRows = rows({ name: '.Name', driver: '.Driver', scope: '.Scope', mountpoint: '.Mountpoint' });
const networkRows = rows({
  id: '.ID',
  name: '.Name',
  driver: '.Driver',
  scope: '.Scope',
  internal: '.Internal',
});

const listing = `docker ps --all --no-trunc ${containerRows}`;

const notInstalled = 127;

const script = `
command -v docker >/dev/null || exit ${notInstalled}
# Podman's command under this name gives other answers.
case $(docker --version) in podman*) exit ${notInstalled};; esac
docker version --format '{{json .}}' || exit 1
printf '\\0%s\\0' "$(docker compose version --short 2>/dev/null || docker-compose version --short 2>/dev/null)"
${listing}; printf '\\0'
ids=$(docker ps --all --quiet)
[ -z "$ids" ] || docker container inspect ${detailRows} $ids; printf '\\0'
docker images --no-trunc ${imageRows}; printf '\\0'
docker volume ls ${volumeRows}; printf '\\0'
docker volume ls --quiet --filter dangling=true; printf '\\0'
docker network ls --no-trunc ${networkRows}`;

const readRows = <Row>(section = ''): Promise<Row[]> =>
  mapInTurns(
    section.split('\n').filter((line) => line.startsWith('{')),
    (line) => {
      requireModestJSON(line, mostInRow);
      return JSON.parse(line, asText);
    },
  );

/** Some programs put hundreds of labels on a container. */
const mostInRow = 10_000;

/** All that is shown is text, whatever a relative of Docker writes there. */
const asText = (name: string, value: unknown) => {
  if (typeof value !== 'object') return String(value);
  return groups.has(name) ? value : '';
};
/** The row itself, and what it holds besides texts. */
const groups = new Set(['', 'labels', 'Client', 'Server']);

/** Docker's own order changes with time. */
const by =
  <Item>(key: (item: Item) => string) =>
  (a: Item, b: Item) =>
    key(a) < key(b) ? -1 : 1;

async function statusOf(
  version: string,
  composeVersion: string,
  stderr: string,
  exitCode: number | null,
): Promise<DockerStatus> {
  const [versions] = await readRows<Record<'Client' | 'Server', Record<string, string> | null>>(version);
  const { Version = '', ApiVersion = '', Os = '', Arch = '' } = versions?.Server ?? versions?.Client ?? {};
  const status = {
    installed: exitCode !== notInstalled,
    available: Boolean(versions?.Server),
    composeAvailable: Boolean(composeVersion),
    dockerVersion: Version,
    apiVersion: ApiVersion,
    os: Os,
    arch: Arch,
    composeVersion,
  };
  if (status.available) return { ...status, errorCode: '', message: '' };
  if (!status.installed) {
    return { ...status, errorCode: 'not_installed', message: 'This server has no Docker.' };
  }
  const errorCode = /permission denied/i.test(stderr) ? 'permission_denied' : 'unavailable';
  return { ...status, errorCode, message: stderr.trim() };
}

function describeContainer(
  container: ListedContainer,
  detail: ContainerDetail | undefined,
): DockerContainer | null {
  if (!detail) return null; // removed while we looked
  const labels = detail.labels ?? {};
  // A command once run in a project, such as a migration, is none of its services.
  const isService = labels['com.docker.compose.oneoff'] !== 'True';
  return {
    ...container,
    name: nameOf(detail),
    state: detail.state,
    createdAt: timeOf(container.createdAt),
    networks: container.networks.split(',').filter(Boolean),
    composeProject: (isService && labels['com.docker.compose.project']) || '',
    composeService: (isService && labels['com.docker.compose.service']) || '',
  };
}

const nameOf = ({ name }: ContainerDetail) => name.replace(/^\//, '');

type ListedImage = Omit<DockerImage, 'createdAt' | 'usedBy'> & { createdAt: string };

function describeImages(images: ListedImage[], users: Map<string, ContainerDetail[]>): DockerImage[] {
  const counts = Map.groupBy(images, ({ id }) => id);
  return images
    .map((image) => ({
      ...image,
      // An image with several names loses only the one that the user has picked.
      id: (counts.get(image.id)?.length ?? 0) > 1 ? `${image.repository}:${image.tag} ${image.id}` : image.id,
      createdAt: timeOf(image.createdAt),
      usedBy: (users.get(image.id) ?? []).map(nameOf).sort(),
    }))
    .sort(by(({ repository, tag, id }) => `${repository}:${tag} ${id}`));
}

/** Of "2024-11-02 10:11:12 +0100 CET". */
const timeOf = (text: string) => Date.parse(/^[\d-]{10} [\d:]{8} [+-]\d{4}/.exec(text)?.[0] ?? '') || 0;
