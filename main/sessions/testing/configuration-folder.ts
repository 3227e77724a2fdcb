// Some modules read it while they are loaded, so whoever loads them imports this file first.
process.env.DRELLIS_CONFIG_DIR ??= '/configuration'
