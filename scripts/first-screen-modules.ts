/*
 * Walks the static imports from the app's entry and the Hosts tab. What is only imported
 * dynamically, like the other screens in the route table, isn't followed.
 */
import { fileURLToPath } from 'node:url';

interface ModuleGraph {
  getModuleInfo(id: string): { importedIds: string[] } | null;
}

const roots = ['../entry.tsx', '../routes/(tabs)/index.tsx'].map((path) =>
  fileURLToPath(new URL(path, import.meta.url)),
);

/** Tells which modules the Hosts screen can't start without. */
export function findFirstScreenModules(): (id: string, graph: ModuleGraph) => boolean {
  const found = new Set<string>();
  const visit = (id: string, graph: ModuleGraph) => {
    // Ends cycles, and makes the walk happen once: the first call needs a complete graph, as its
    // result is kept.
    if (found.has(id)) return;
    found.add(id);
    for (const imported of graph.getModuleInfo(id)?.importedIds ?? []) visit(imported, graph);
  };
  return (id, graph) => {
    for (const root of roots) visit(root, graph);
    return found.has(id);
  };
}
