/*
 * Looks for a Chromium or Chrome that can run the browser journeys. Imported, it only offers the
 * search. Run as a script, it installs Chromium with apt when the search finds nothing, and exits
 * with 1 if that fails.
 */
import { execFileSync, spawnSync } from 'node:child_process'
import { fileURLToPath } from 'node:url'

const names = ['chromium', 'chromium-browser', 'google-chrome', 'google-chrome-stable']

/** Gives the path of the browser for the journeys: the one named in CHROMIUM, or the first on the PATH. */
export function chromium() {
  if (process.env.CHROMIUM) return process.env.CHROMIUM
  for (const name of names) {
    // The name is passed as $0 and not written into the command, so the shell does not parse it.
    const { status, stdout } = spawnSync('sh', ['-c', 'command -v "$0"', name], { encoding: 'utf8' })
    if (status === 0) return stdout.trim()
  }
  return null
}

function install() {
  const apt = (/** @type {string[]} */ ...words) =>
    execFileSync('apt-get', ['-qq', ...words], {
      stdio: 'inherit',
      env: { ...process.env, DEBIAN_FRONTEND: 'noninteractive' },
    })
  apt('update')
  apt('install', '-y', 'chromium')
}

if (process.argv[1] === fileURLToPath(import.meta.url) && !chromium()) {
  try {
    // Where getuid does not exist, as on Windows, the result is undefined and this also stops.
    if (process.getuid?.() !== 0) throw new Error('only root can install it')
    console.log('Installing Chromium for the browser journeys')
    install()
  } catch (error) {
    console.error(`The browser journeys need Chromium on the PATH, or its path in CHROMIUM (${String(error)})`)
    process.exit(1)
  }
}
