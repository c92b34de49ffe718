/** The tone is short and high, so that it is heard beside a road. */
export async function beep() {
  const audio = new AudioContext()
  try {
    const tone = new OscillatorNode(audio, { type: 'square', frequency: 1760 })
    const volume = new GainNode(audio, { gain: 0.4 })
    tone.connect(volume).connect(audio.destination)
    const ended = new Promise(resolve => (tone.onended = resolve))
    tone.start()
    tone.stop(audio.currentTime + 0.25)
    await ended
  } finally {
    await audio.close()
  }
}
