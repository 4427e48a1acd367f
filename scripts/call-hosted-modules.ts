/*
 * Replaces the source of a host module with a new one that has the same export names and none of
 * the old code. The handler parses the source just to collect those names, then writes one
 * `hostedCall` for each, which carries the module's path and the name.
 */
import { relative, sep } from 'node:path';
import type { Plugin } from 'vite';
import { hostedModules } from '#host/hosted-modules.ts';

const root = `${import.meta.dirname}/..`;

/** In the page, the functions of modules that end in ".host.ts" are calls to the host, and an `order` stays one. */
export const callHostedModules = (): Plugin => ({
  name: 'call-hosted-modules',
  transform: {
    filter: { id: /\.host\.ts$/ },
    handler(code, id) {
      // The key has forward slashes on every platform, as in 'core/hosts/host-store.host.ts'.
      const module = relative(root, id).replaceAll(sep, '/');
      if (!Object.hasOwn(hostedModules, module)) this.error(`host/hosted-modules.ts doesn't name ${module}.`);
      const orders = new Set<string>();
      const names = this.parse(code).body.flatMap((statement) => {
        if (statement.type === 'ExportAllDeclaration' || statement.type === 'ExportDefaultDeclaration')
          this.error(`${module} must name what it exports.`);
        // Imports and helpers that aren't exported give no name, so they leave nothing in the
        // page.
        if (statement.type !== 'ExportNamedDeclaration') return [];
        const { declaration, specifiers } = statement;
        if (declaration?.type === 'VariableDeclaration')
          return declaration.declarations.map(({ id, init }) => {
            if (init?.type === 'CallExpression' && nameOf(init.callee) === 'order') orders.add(nameOf(id));
            return nameOf(id);
          });
        return declaration && 'id' in declaration
          ? [nameOf(declaration.id)]
          : specifiers.map(({ exported }) => nameOf(exported));
      });
      const calls = names.map((name) => {
        // The mark lets the bundler drop a call whose export nobody imports; without it, each one
        // would count as a side effect.
        const call = `/* @__PURE__ */ hostedCall('${module}', '${name}')`;
        return `export const ${name} = ${orders.has(name) ? `/* @__PURE__ */ order(${call})` : call};`;
      });
      const imports = [
        `import { hostedCall } from '#platform/hosted-call.ts';`,
        `import { order } from '#platform/order.ts';`,
      ];
      return {
        code: [...imports, ...calls].join('\n'),
        map: null,
      };
    },
  },
});

const nameOf = (node: object | null): string => (node && 'name' in node ? String(node.name) : '');
