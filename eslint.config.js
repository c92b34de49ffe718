/*
 * Sets the rules by which the source is linted, the main one being the direction in which folders
 * may import. The order of `house` is turned into `zones`, which the import rule then enforces, so
 * a new folder under `src` is unguarded until it has a place there. Tests are free of that rule,
 * and the formatter's settings come last so that they switch off rules on layout set before them.
 */
import { fileURLToPath } from 'node:url'
import { createNodeResolver, importX } from 'eslint-plugin-import-x'
import vue from 'eslint-plugin-vue'
import prettier from 'eslint-config-prettier/flat'
import typescript from 'typescript-eslint'

/** Each folder may use those below it, never those above. Folders of one line may use one another. */
const house = [
  ['app'],
  ['screens'],
  ['components'],
  ['upload', 'jobs', 'vehicles', 'stock', 'audits', 'reference'],
  ['server'],
  ['database'],
  ['device'],
]

/**
 * Forbids each folder to import from the lines above its own. Because `slice(1)` drops `app`,
 * `place + 1` is the folder's own line in `house`, and the slice stops just before it: `server`
 * may not use `app`, `screens`, `components` or the line from `upload` to `reference`.
 */
const zones = house.slice(1).flatMap((folders, place) =>
  folders.map(folder => ({
    target: `src/${folder}`,
    from: house
      .slice(0, place + 1)
      .flat()
      .map(above => `src/${above}`),
  })),
)

export default typescript.config(
  { ignores: ['dist', 'dist-test'] },
  typescript.configs.recommendedTypeChecked,
  vue.configs['flat/recommended'],
  {
    files: ['**/*.{ts,js,vue}'],
    plugins: { 'import-x': importX },
    languageOptions: {
      parserOptions: {
        parser: typescript.parser,
        projectService: true,
        extraFileExtensions: ['.vue'],
      },
    },
    settings: {
      'import-x/parsers': { '@typescript-eslint/parser': ['.ts'], 'vue-eslint-parser': ['.vue'] },
      'import-x/resolver-next': [
        createNodeResolver({
          extensions: ['.ts', '.vue', '.js'],
          alias: { '@': [fileURLToPath(new URL('src', import.meta.url))] },
        }),
      ],
    },
    rules: {
      'import-x/no-restricted-paths': ['error', { zones }],
      'import-x/no-cycle': ['error', { ignoreExternal: true }],
      '@typescript-eslint/no-unused-vars': ['error', { argsIgnorePattern: '^_' }],
      '@typescript-eslint/require-await': 'off',
      'vue/require-default-prop': 'off',
      'vue/multi-word-component-names': 'off',
      'no-undef': 'off',
      // The browser's own stop the page, and no test sees them: `device/prompts` asks the person.
      'no-restricted-globals': ['error', 'alert', 'confirm', 'prompt'],
    },
  },
  { files: ['**/*.test.ts'], rules: { 'import-x/no-restricted-paths': 'off' } },
  // The layout is the formatter's.
  prettier,
)
