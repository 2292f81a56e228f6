/*
 * Builds a signed release by running a shell script in the test's temporary folder. The script
 * packs a stage, sums the archive, signs the sums and at the end names the version in `latest`.
 * The edits run between these steps, so a test can change the files before packing, the archive
 * before summing, or the sums before signing.
 */
#include "headless/release/testing/release_folder.h"

#include <gtest/gtest.h>
#include <sys/utsname.h>

#include <cstdlib>

namespace headless {

/// `$1` is the version, `$2` the machine, `$3` the word of
/// the signed comment; `$4` changes what is packed, `$5` what was packed, `$6` what was signed.
static constexpr char make_release[] = R"(set -e
version=$1 name=ondrel-headless-$1-linux-$2.tar.gz
rm -rf stage $version && mkdir -p stage/bin $version
[ -f key ] || minisign -G -W -p local-key.pub -s key >/dev/null
cp /bin/true stage/bin/ondrel-gateway && cp /bin/true stage/bin/ondrel-mux
printf '#!/bin/sh\n' >stage/install.sh && chmod 755 stage/install.sh stage/bin/*
(cd stage && eval "$4")
tar -C stage --format=gnu -czf $version/$name .
(cd $version && eval "$5" && sha256sum *.tar.gz >SHA256SUMS && eval "$6" &&
  minisign -S -s ../key -t "$3 $version" -m SHA256SUMS >/dev/null)
echo $version >latest)";

std::string ReleaseFolder::arch() {
  utsname machine{};
  uname(&machine);
  return machine.machine;
}

void ReleaseFolder::make(const Making& how) {
  testing::write_file(folder_ / "make.sh", make_release);
  std::string command = "cd " + path() + " && bash make.sh";
  // The order must match `$1` to `$6` of the script. Single quotes keep the outer shell from
  // expanding an edit before the script evaluates it, so an argument can't hold one itself.
  for (const std::string& argument :
       {how.version, arch(), how.word, how.edit_stage, how.edit_archive, how.edit_sums}) {
    command += " '" + argument + "'";
  }
  ASSERT_EQ(std::system(command.c_str()), 0);
}

}  // namespace headless
