/**
 * Imported by whatever starts the program for tests, benchmarks and samples, so that these send nothing beyond this
 * machine: when a connection breaks, the program asks resolvers, and here nobody answers at their addresses.
 */
process.env.DOH_FIRST_URL = process.env.DOH_SECOND_URL = process.env.PROBE_URL = 'http://127.0.0.1:9/'
