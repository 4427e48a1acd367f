import { parseForeignJSON } from '#contract/foreign-json.ts';
import type { DockerCalls } from '#contract/ssh/docker.ts';
import type { Connection } from '#modules/velmora-ssh/connection/connection.ts';
import type { CommandResult } from '#modules/velmora-ssh/run-command.ts';
import type { Sessions } from '#modules/velmora-ssh/session.ts';
import { changeComposeProject } from './change-compose-project.ts';
import { dockerOverview, readContainersAgain, readDocker } from './docker-overview.ts';
import { runDocker } from './run-docker.ts';

export function createDockerCalls(sessions: Sessions): DockerCalls {
  /** What each server said when it was asked last. */
  const looks = new WeakMap<Connection, CommandResult>();
  const docker = (sessionId: string, script: string, ...args: string[]) =>
    runDocker(sessions.findConnection(sessionId), script, args);

  return {
    async getDockerOverview(sessionId, isPoll = false) {
      const connection = sessions.findConnection(sessionId);
      const last = looks.get(connection);
      const look =
        (isPoll && last?.exitCode === 0 && (await readContainersAgain(connection, last))) ||
        (await readDocker(connection));
      looks.set(connection, look);
      return dockerOverview(look);
    },
    async dockerContainerAction(sessionId, containerId, action) {
      await docker(
        sessionId,
        action === 'start' ? startContainer : 'docker "$2" -- "$1"',
        containerId,
        action,
      );
    },
    async dockerComposeAction(sessionId, project, service, action) {
      await changeComposeProject(sessions.findConnection(sessionId), project, service, action);
    },
    async dockerRemoveResource(sessionId, kind, id, force) {
      // Older versions have no such option for networks. With an image, Podman would remove the containers that use it.
      const option = force && (kind === 'container' || kind === 'volume') ? '--force' : '';
      const [name = '', imageId = ''] = kind === 'image' ? id.split(' ') : [id];
      await docker(sessionId, `${requireSameImage}docker "$2" rm ${option} -- "$1"`, name, kind, imageId);
    },
    async dockerInspectResource(sessionId, kind, id) {
      const seenId = kind === 'image' ? id.replace(/^.* /, '') : id;
      const answer = await docker(sessionId, 'docker "$2" inspect -- "$1"', seenId, kind);
      const [resource = null] = parseForeignJSON(answer) as unknown[];
      return resource;
    },
    async dockerPruneImages(sessionId, all) {
      await docker(sessionId, `docker image prune --force ${all ? '--all' : ''}`);
    },
  };
}

/** A deploy may have given the name to another image since. */
const requireSameImage = `
if [ "$3" ] && [ "$(docker image inspect --format '{{.Id}}' -- "$1")" != "$3" ]; then
  echo "No such image: $1" >&2
  exit 1
fi
`;

/** A paused container counts as started. */
const startContainer = `
paused=$(docker container inspect --format '{{.State.Paused}}' -- "$1") || exit 1
if [ "$paused" = true ]; then docker unpause -- "$1"; else docker start -- "$1"; fi`;
