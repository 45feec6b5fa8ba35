// Which engines make pictures, films and music: a few that only have names and prices.

const VQRMediaPick = (() => {
  const engines = {
    cloud: {
      image: { price: 2 },
      video: [
        { id: 'quick', name: '快速', price: 6 },
        { id: 'fine', name: '精细', price: 15 },
      ],
      music: { price: 8 },
    },
    local: { image: [{ name: 'z-image', label: 'Z-Image' }], music: [] },
  };
  const choices: Record<string, string> = { image: 'cloud', video: 'cloud', music: '' };
  let isLoaded = false;
  return {
    async load() {
      isLoaded = true;
    },
    summary: () => (isLoaded ? engines : null),
    effAll: () => ({ ...choices }),
    set(kind: string, value: string) {
      choices[kind] = value;
    },
    vidLabel: (name: string) => name,
  };
})();
