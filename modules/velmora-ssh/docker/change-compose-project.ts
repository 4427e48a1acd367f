import type { DockerAction } from '#contract/ssh/docker.ts';
import type { Connection } from '#modules/velmora-ssh/connection/connection.ts';
import { runDocker } from './run-docker.ts';

/** Works from the labels of the containers: their files may have changed since, or be out of reach. */
export async function changeComposeProject(
  connection: Connection,
  project: string,
  service: string,
  action: DockerAction | 'remove',
): Promise<void> {
  if (action === 'remove' && service) throw new Error('Only a whole project can be removed.');
  await runDocker(connection, script, [action, project, service]);
}

// Compose knows the order in which services depend on each other. Where it is missing, or too old to work without
// files, the containers are changed one by one. Commands once run in a project, such as a migration, stay out of it.
const script = `
action=$1 project=$2 service=$3
of_project="label=com.docker.compose.project=$project"
once=$(docker ps -aq --filter "$of_project" --filter label=com.docker.compose.oneoff=True) || exit 1
containers() {
  docker ps -aq --filter "$of_project" \${service:+--filter "label=com.docker.compose.service=$service"} "$@" |
    grep -vxF "$once"
}
all=$(containers)
[ "$all" ] || { echo 'This project has no containers any more.' >&2; exit 1; }
if [ "$action" = start ]; then
  paused=$(containers --filter status=paused)
  [ -z "$paused" ] || docker unpause $paused || exit 1
fi

cd / && unset COMPOSE_FILE COMPOSE_PROFILES
if docker compose version >/dev/null 2>&1; then
  [ "$action" = remove ] && command=down || command=$action
  said=$(docker compose --project-name="$project" "$command" \${service:+-- "$service"} 2>&1) && exit
  case $said in *'no configuration file'*) ;; *) echo "$said" >&2; exit 1;; esac
fi

[ "$action" != remove ] || {
  docker stop $all && docker rm $all || exit 1
  networks=$(docker network ls -q --filter "$of_project")
  [ -z "$networks" ] || docker network rm $networks
  exit
}
docker "$action" $all`;
